#pragma once

#include "Platform/Base/AppError.h"

#include <memory>
#include <openssl/err.h>
#include <openssl/evp.h>
#include <QByteArray>

/// An object of OpenSSL that ends with its pointer.
template <class Object, auto release> struct OpenSslRelease {
    void operator()(Object* object) const { release(object); }
};
template <class Object, auto release>
using OpenSslOwned = std::unique_ptr<Object, OpenSslRelease<Object, release>>;

using OpenSslKey = OpenSslOwned<EVP_PKEY, EVP_PKEY_free>;
using OpenSslKeyContext = OpenSslOwned<EVP_PKEY_CTX, EVP_PKEY_CTX_free>;
using OpenSslDigestContext = OpenSslOwned<EVP_MD_CTX, EVP_MD_CTX_free>;

/// Throws the last failure of this thread: its number as the code, its words as the text. Clear
/// the thread's failures before the calls that may fail, or an old one is told.
[[noreturn]] inline void throwOpenSslError(const char* domain)
{
    const auto error = ERR_peek_last_error();
    const char* reason = ERR_reason_error_string(error);
    throw AppError(
        domain, int(ERR_GET_REASON(error)), reason ? QString::fromLatin1(reason) : "unknown");
}

/// Bytes as OpenSSL reads them, and a place for what it writes.
inline const unsigned char* openSslInput(const QByteArray& bytes)
{
    return reinterpret_cast<const unsigned char*>(bytes.constData());
}
inline unsigned char* openSslOutput(QByteArray& bytes)
{
    return reinterpret_cast<unsigned char*>(bytes.data());
}

/// A signature over the message's SHA-256.
QByteArray signWithSha256(EVP_PKEY* key, const QByteArray& message);
/// 1 when it matches, 0 when it doesn't, less when it can't be read.
int verifyWithSha256(EVP_PKEY* key, const QByteArray& message, const QByteArray& signature);
