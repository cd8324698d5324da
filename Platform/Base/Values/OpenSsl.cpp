/*
 * Signs and verifies over SHA-256 with the EVP calls of OpenSSL. Each function clears the thread's
 * error queue first, so that a throw tells its own failure.
 */
#include "Platform/Base/Values/OpenSsl.h"

QByteArray signWithSha256(EVP_PKEY* key, const QByteArray& message)
{
    ERR_clear_error();
    const OpenSslDigestContext context(EVP_MD_CTX_new());
    size_t length = 0;
    const auto sign = [&](unsigned char* signature) {
        return EVP_DigestSign(
            context.get(), signature, &length, openSslInput(message), size_t(message.size()));
    };
    // The first signing call has no buffer and only sets length to the most that a signature can
    // take.
    if (EVP_DigestSignInit(context.get(), nullptr, EVP_sha256(), nullptr, key) != 1
        || sign(nullptr) != 1)
        throwOpenSslError("Signature");
    QByteArray signature(qsizetype(length), Qt::Uninitialized);
    if (sign(openSslOutput(signature)) != 1)
        throwOpenSslError("Signature");
    // The second call sets the real length, which may be shorter, as with ECDSA.
    signature.truncate(qsizetype(length));
    return signature;
}

int verifyWithSha256(EVP_PKEY* key, const QByteArray& message, const QByteArray& signature)
{
    ERR_clear_error();
    const OpenSslDigestContext context(EVP_MD_CTX_new());
    if (EVP_DigestVerifyInit(context.get(), nullptr, EVP_sha256(), nullptr, key) != 1)
        throwOpenSslError("Signature");
    return EVP_DigestVerify(context.get(), openSslInput(signature), size_t(signature.size()),
        openSslInput(message), size_t(message.size()));
}
