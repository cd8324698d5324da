/*
 * Reads P-256 keys from PEM and signs or verifies messages with them. Both factories go through
 * readKey, which gets the fitting OpenSSL reader as an argument and refuses other keys. Copies of
 * an EcdsaKey share one OpenSSL key.
 */
#include "Platform/Base/Values/EcdsaKey.h"

#include "Platform/Base/Values/OpenSsl.h"

#include <openssl/ec.h>
#include <openssl/pem.h>

namespace {

constexpr auto domain = "EcdsaKey";

using Text = OpenSslOwned<BIO, BIO_free_all>;

/// Otherwise the library asks on the terminal and waits for ever.
int refusePassword(char*, int, int, void*) { return -1; }

template <class Read> EVP_PKEY* readKey(const QString& pem, Read read)
{
    // Otherwise errors left by earlier calls could pass for the reason of this failure.
    ERR_clear_error();
    const auto bytes = pem.toUtf8();
    // The BIO reads from bytes without copying them, so bytes must live as long.
    const Text text(BIO_new_mem_buf(bytes.constData(), int(bytes.size())));
    OpenSslKey key(read(text.get(), nullptr, refusePassword, nullptr));
    if (!key)
        throwOpenSslError(domain);
    // Stays empty for a key without a curve, such as RSA, which the comparison then refuses too.
    char curve[64] = "";
    EVP_PKEY_get_group_name(key.get(), curve, sizeof curve, nullptr);
    if (qstrcmp(curve, SN_X9_62_prime256v1) != 0)
        throw AppError(domain, 1, "no key on the curve P-256");
    // The shared pointer in the constructor takes over the key.
    return key.release();
}

}

EcdsaKey::EcdsaKey(EVP_PKEY* key)
    : m_key(key, EVP_PKEY_free)
{
}

EcdsaKey EcdsaKey::fromPrivatePem(const QString& pem)
{
    return EcdsaKey(readKey(pem, PEM_read_bio_PrivateKey));
}

EcdsaKey EcdsaKey::fromPublicPem(const QString& pem)
{
    return EcdsaKey(readKey(pem, PEM_read_bio_PUBKEY));
}

QByteArray EcdsaKey::sign(const QByteArray& message) const
{
    return signWithSha256(m_key.get(), message);
}

bool EcdsaKey::verify(const QByteArray& message, const QByteArray& signature) const
{
    const int answer = verifyWithSha256(m_key.get(), message, signature);
    if (answer < 0)
        throw AppError(domain, 1, "no valid signature");
    return answer == 1;
}
