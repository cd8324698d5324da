#include "Platform/Base/Values/Ed25519.h"

#include "Platform/Base/AppError.h"
#include "Platform/Base/Localized.h"

#include <memory>
#include <openssl/evp.h>

namespace {

using Key = std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)>;
using Context = std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)>;

unsigned char* writable(QByteArray& bytes)
{
    return reinterpret_cast<unsigned char*>(bytes.data());
}

const unsigned char* readable(const QByteArray& bytes)
{
    return reinterpret_cast<const unsigned char*>(bytes.constData());
}

void require(bool isDone)
{
    if (!isDone)
        throw AppError("Ed25519", 1, localized("签名密钥不正确。"));
}

}

Ed25519::KeyPair Ed25519::makeKeyPair()
{
    const Key key(EVP_PKEY_Q_keygen(nullptr, nullptr, "ED25519"), &EVP_PKEY_free);
    KeyPair pair { QByteArray(keyLength, 0), QByteArray(keyLength, 0) };
    size_t length = keyLength;
    require(key && EVP_PKEY_get_raw_private_key(key.get(), writable(pair.privateKey), &length) == 1
        && EVP_PKEY_get_raw_public_key(key.get(), writable(pair.publicKey), &length) == 1);
    return pair;
}

QByteArray Ed25519::sign(const QByteArray& message, const QByteArray& privateKey)
{
    const Key key(EVP_PKEY_new_raw_private_key(
                      EVP_PKEY_ED25519, nullptr, readable(privateKey), privateKey.size()),
        &EVP_PKEY_free);
    const Context context(EVP_MD_CTX_new(), &EVP_MD_CTX_free);
    QByteArray signature(64, 0);
    size_t length = signature.size();
    require(key && EVP_DigestSignInit(context.get(), nullptr, nullptr, nullptr, key.get()) == 1
        && EVP_DigestSign(
               context.get(), writable(signature), &length, readable(message), message.size())
            == 1);
    return signature;
}

bool Ed25519::verify(
    const QByteArray& message, const QByteArray& signature, const QByteArray& publicKey)
{
    const Key key(EVP_PKEY_new_raw_public_key(
                      EVP_PKEY_ED25519, nullptr, readable(publicKey), publicKey.size()),
        &EVP_PKEY_free);
    const Context context(EVP_MD_CTX_new(), &EVP_MD_CTX_free);
    return key && EVP_DigestVerifyInit(context.get(), nullptr, nullptr, nullptr, key.get()) == 1
        && EVP_DigestVerify(context.get(), readable(signature), signature.size(), readable(message),
               message.size())
        == 1;
}
