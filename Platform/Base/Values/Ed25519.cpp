/*
 * Makes Ed25519 key pairs, signs and verifies, with keys passed as raw bytes. Nothing is kept
 * between calls: each builds its OpenSSL key anew and frees it at the end. Making keys and signing
 * throw on failure, whereas verifying answers false.
 */
#include "Platform/Base/Values/Ed25519.h"

#include "Platform/Base/Localized.h"
#include "Platform/Base/Values/OpenSsl.h"

namespace {

void require(bool isDone)
{
    if (!isDone)
        throw AppError("Ed25519", 1, localized("签名密钥不正确。"));
}

}

Ed25519::KeyPair Ed25519::makeKeyPair()
{
    const OpenSslKey key(EVP_PKEY_Q_keygen(nullptr, nullptr, "ED25519"));
    KeyPair pair { QByteArray(keyLength, 0), QByteArray(keyLength, 0) };
    // Goes in as the room and comes back as the bytes written. Both keys take 32, so it still
    // holds for the second call.
    size_t length = keyLength;
    require(key
        && EVP_PKEY_get_raw_private_key(key.get(), openSslOutput(pair.privateKey), &length) == 1
        && EVP_PKEY_get_raw_public_key(key.get(), openSslOutput(pair.publicKey), &length) == 1);
    return pair;
}

QByteArray Ed25519::sign(const QByteArray& message, const QByteArray& privateKey)
{
    const OpenSslKey key(EVP_PKEY_new_raw_private_key(
        EVP_PKEY_ED25519, nullptr, openSslInput(privateKey), privateKey.size()));
    const OpenSslDigestContext context(EVP_MD_CTX_new());
    QByteArray signature(64, 0);
    size_t length = signature.size();
    // No digest is named, as Ed25519 does its own hashing. It therefore needs the whole message in
    // one call and can't take it in pieces.
    require(key && EVP_DigestSignInit(context.get(), nullptr, nullptr, nullptr, key.get()) == 1
        && EVP_DigestSign(context.get(), openSslOutput(signature), &length, openSslInput(message),
               message.size())
            == 1);
    return signature;
}

bool Ed25519::verify(
    const QByteArray& message, const QByteArray& signature, const QByteArray& publicKey)
{
    const OpenSslKey key(EVP_PKEY_new_raw_public_key(
        EVP_PKEY_ED25519, nullptr, openSslInput(publicKey), publicKey.size()));
    const OpenSslDigestContext context(EVP_MD_CTX_new());
    // A key of the wrong length gives null and ends the chain first. The comparison with 1 matters
    // because OpenSSL may also answer a negative number, which would count as true.
    return key && EVP_DigestVerifyInit(context.get(), nullptr, nullptr, nullptr, key.get()) == 1
        && EVP_DigestVerify(context.get(), openSslInput(signature), signature.size(),
               openSslInput(message), message.size())
        == 1;
}
