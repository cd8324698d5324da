/*
 * Computes digests, HMAC codes and PBKDF2 keys with OpenSSL. A Digest holds one OpenSSL context,
 * which the constructor starts, add() feeds and result() ends; of() and ofFile() run through these
 * steps in one call. Codes and derived keys need no object. Failures that require() sees become an
 * AppError.
 */
#include "Platform/Base/Values/Digest.h"

#include "Platform/Base/Files/RegularFile.h"
#include "Platform/Base/Values/OpenSsl.h"

#include <openssl/core_names.h>
#include <openssl/hmac.h>
#include <openssl/kdf.h>

namespace {

// Without a default the compiler can warn when a new algorithm has no case here.
const EVP_MD* methodOf(Digest::Algorithm algorithm)
{
    switch (algorithm) {
    case Digest::Algorithm::MD5: return EVP_md5();
    case Digest::Algorithm::SHA1: return EVP_sha1();
    case Digest::Algorithm::SHA256: return EVP_sha256();
    case Digest::Algorithm::SHA512: return EVP_sha512();
    }
    Q_UNREACHABLE();
}

// Fails only without memory, or where the system forbids the algorithm.
void require(int success)
{
    // OpenSSL reports success as 1 and failure as 0 or a negative number, so a test for zero
    // wouldn't do.
    if (success != 1)
        throw AppError("Digest", 1, "Digest not available");
}

}

struct Digest::State {
    const OpenSslDigestContext context { EVP_MD_CTX_new() };
};

Digest::Digest(Algorithm algorithm)
    : m_state(std::make_unique<State>())
{
    require(EVP_DigestInit_ex(m_state->context.get(), methodOf(algorithm), nullptr));
}

// Stands here because unique_ptr can delete State only where the type is complete.
Digest::~Digest() = default;

void Digest::add(QByteArrayView piece)
{
    require(EVP_DigestUpdate(m_state->context.get(), piece.data(), piece.size()));
}

QByteArray Digest::result()
{
    // Room for the longest digest, cut afterwards to the length written: 32 of 64 bytes for
    // SHA-256.
    QByteArray digest(EVP_MAX_MD_SIZE, Qt::Uninitialized);
    unsigned length = 0;
    require(EVP_DigestFinal_ex(m_state->context.get(), openSslOutput(digest), &length));
    digest.truncate(length);
    return digest;
}

QByteArray Digest::of(QByteArrayView data, Algorithm algorithm)
{
    Digest digest(algorithm);
    digest.add(data);
    return digest.result();
}

QByteArray Digest::ofFile(const QString& path, Algorithm algorithm)
{
    Digest digest(algorithm);
    readRegularFile(path, [&](QByteArrayView piece) { digest.add(piece); });
    return digest.result();
}

QByteArray Digest::authenticationCode(
    const QByteArray& message, const QByteArray& key, Algorithm algorithm)
{
    QByteArray code(EVP_MAX_MD_SIZE, Qt::Uninitialized);
    unsigned length = 0;
    const auto* written = HMAC(methodOf(algorithm), key.constData(), int(key.size()),
        openSslInput(message), size_t(message.size()), openSslOutput(code), &length);
    // HMAC answers a pointer, null on failure; the comparison makes it the 1 or 0 that require()
    // expects.
    require(written != nullptr);
    code.truncate(length);
    return code;
}

QByteArray Digest::keyOfPassword(
    const QByteArray& password, const QByteArray& salt, quint32 rounds, int length)
{
    // PKCS5_PBKDF2_HMAC takes half as many rounds.
    const OpenSslOwned<EVP_KDF, EVP_KDF_free> method(EVP_KDF_fetch(nullptr, "PBKDF2", nullptr));
    const OpenSslOwned<EVP_KDF_CTX, EVP_KDF_CTX_free> context(EVP_KDF_CTX_new(method.get()));
    // The parameters only point to count, digest, withoutLimits and the bytes of password and
    // salt. All of them must live until EVP_KDF_derive has read them.
    uint64_t count = rounds;
    char digest[] = "SHA256";
    // Short salts and few rounds are the caller's affair.
    int withoutLimits = 1;
    const auto bytes = [](const char* name, const QByteArray& value) {
        // OpenSSL's parameter type has no const pointer, but the derivation only reads these
        // bytes.
        return OSSL_PARAM_construct_octet_string(
            name, const_cast<char*>(value.constData()), size_t(value.size()));
    };
    const OSSL_PARAM parameters[] {
        bytes(OSSL_KDF_PARAM_PASSWORD, password),
        bytes(OSSL_KDF_PARAM_SALT, salt),
        OSSL_PARAM_construct_uint64(OSSL_KDF_PARAM_ITER, &count),
        OSSL_PARAM_construct_utf8_string(OSSL_KDF_PARAM_DIGEST, digest, 0),
        OSSL_PARAM_construct_int(OSSL_KDF_PARAM_PKCS5, &withoutLimits),
        OSSL_PARAM_construct_end(),
    };
    // PBKDF2 yields as many bytes as are asked for, so nothing is cut here.
    QByteArray key(length, Qt::Uninitialized);
    require(EVP_KDF_derive(context.get(), openSslOutput(key), size_t(length), parameters));
    return key;
}
