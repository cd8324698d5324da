#include "Platform/Base/Values/OpenSsl.h"

namespace {

using Context = OpenSslOwned<EVP_MD_CTX, EVP_MD_CTX_free>;

const unsigned char* bytes(const QByteArray& data)
{
    return reinterpret_cast<const unsigned char*>(data.constData());
}

}

QByteArray signWithSha256(EVP_PKEY* key, const QByteArray& message)
{
    ERR_clear_error();
    const Context context(EVP_MD_CTX_new());
    size_t length = 0;
    const auto sign = [&](unsigned char* signature) {
        return EVP_DigestSign(
            context.get(), signature, &length, bytes(message), size_t(message.size()));
    };
    if (EVP_DigestSignInit(context.get(), nullptr, EVP_sha256(), nullptr, key) != 1
        || sign(nullptr) != 1)
        throwOpenSslError("Signature");
    QByteArray signature(qsizetype(length), Qt::Uninitialized);
    if (sign(reinterpret_cast<unsigned char*>(signature.data())) != 1)
        throwOpenSslError("Signature");
    signature.truncate(qsizetype(length));
    return signature;
}

int verifyWithSha256(EVP_PKEY* key, const QByteArray& message, const QByteArray& signature)
{
    ERR_clear_error();
    const Context context(EVP_MD_CTX_new());
    if (EVP_DigestVerifyInit(context.get(), nullptr, EVP_sha256(), nullptr, key) != 1)
        throwOpenSslError("Signature");
    return EVP_DigestVerify(context.get(), bytes(signature), size_t(signature.size()),
        bytes(message), size_t(message.size()));
}
