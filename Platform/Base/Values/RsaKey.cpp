/*
 * Makes, reads, writes and uses RSA keys through OpenSSL. Reading strips the armour, decodes the
 * Base64 and lets a reader for each possible structure try the bytes; writing goes the other way,
 * to PKCS #1 only. Copies of an RsaKey share one OpenSSL key, which is freed with the last of
 * them. OpenSSL's error queue belongs to the thread, so it is cleared before new work, lest an
 * older error be taken for a new one.
 */
#include "Platform/Base/Values/RsaKey.h"

#include "Platform/Base/Values/Base64.h"
#include "Platform/Base/Values/OpenSsl.h"

#include <openssl/core_names.h>
#include <openssl/encoder.h>
#include <openssl/rsa.h>
#include <openssl/x509.h>

namespace {

constexpr auto domain = "RsaKey";

void require(int success)
{
    // OpenSSL reports failures as 0 or as a negative number, so both throw.
    if (success <= 0)
        throwOpenSslError(domain);
}

/// What stands between the armour lines, whichever of the known ones they are.
QByteArray bodyOf(QString pem)
{
    // The label isn't compared with the kind of key that is wanted: the structure of the bytes
    // decides later. Text without armour lines is read as well.
    for (const auto* label : { "PUBLIC KEY", "RSA PRIVATE KEY", "PRIVATE KEY" }) {
        for (const auto* end : { "BEGIN", "END" })
            pem.remove(QString("-----%1 %2-----").arg(end, label));
    }
    const auto body = Base64::bytes(pem.remove('\n').remove('\r').remove(' '));
    if (!body)
        throw AppError(domain, 1, "no valid Base64");
    return *body;
}

/// Reads a key in either structure; all bytes must belong to it.
template <class... Readers> EVP_PKEY* readKey(const QByteArray& body, Readers... readers)
{
    ERR_clear_error();
    OpenSslKey key;
    // Readers are tried in order up to the first that fits. They move the position past what they
    // read, so each attempt starts at the first byte again. Bytes left over, or a key of another
    // algorithm such as EC, make it fail.
    const auto attempt = [&](auto reader) {
        const auto* position = openSslInput(body);
        key.reset(reader(&position, long(body.size())));
        return key && position == openSslInput(body) + body.size()
            && EVP_PKEY_get_base_id(key.get()) == EVP_PKEY_RSA;
    };
    if (!(attempt(readers) || ...))
        throw AppError(domain, 1, "no RSA key");
    return key.release();
}

QString armoured(const char* label, const QByteArray& body)
{
    QString text = QString("-----BEGIN %1-----\n").arg(label);
    const auto characters = Base64::text(body);
    constexpr qsizetype lineLength = 64;
    for (qsizetype start = 0; start < characters.size(); start += lineLength)
        text += characters.mid(start, lineLength) + '\n';
    return text + QString("-----END %1-----").arg(label);
}

QByteArray exported(EVP_PKEY* key, int selection)
{
    OpenSslOwned<OSSL_ENCODER_CTX, OSSL_ENCODER_CTX_free> encoder(
        OSSL_ENCODER_CTX_new_for_pkey(key, selection, "DER", "type-specific", nullptr));
    unsigned char* data = nullptr;
    size_t length = 0;
    ERR_clear_error();
    require(OSSL_ENCODER_to_data(encoder.get(), &data, &length));
    const QByteArray body(reinterpret_cast<const char*>(data), qsizetype(length));
    // The buffer may hold a private key, so it is wiped as it is freed, after its bytes have been
    // copied.
    OPENSSL_clear_free(data, length);
    return body;
}

using Operation = int (*)(EVP_PKEY_CTX*, unsigned char*, size_t*, const unsigned char*, size_t);

/// Runs an operation of a key, once for the length and once for the bytes.
QByteArray result(EVP_PKEY_CTX* context, Operation operation, const QByteArray& data)
{
    size_t length = 0;
    require(operation(context, nullptr, &length, openSslInput(data), size_t(data.size())));
    QByteArray output(qsizetype(length), Qt::Uninitialized);
    require(operation(
        context, openSslOutput(output), &length, openSslInput(data), size_t(data.size())));
    // The first call tells how many bytes may come out at most, the second how many did: a
    // 2048-bit key may announce 256 and then decrypt to 5.
    output.truncate(qsizetype(length));
    return output;
}

void useOaep(EVP_PKEY_CTX* context)
{
    // The padding comes first, as the two digests belong to OAEP. OpenSSL's default would be
    // SHA-1, and the other side has to use the same digests. With SHA-256 a message can have 66
    // bytes less than the key: 190 for 2048 bits. Longer ones fail to encrypt.
    require(EVP_PKEY_CTX_set_rsa_padding(context, RSA_PKCS1_OAEP_PADDING));
    require(EVP_PKEY_CTX_set_rsa_oaep_md(context, EVP_sha256()));
    require(EVP_PKEY_CTX_set_rsa_mgf1_md(context, EVP_sha256()));
}

}

RsaKey::RsaKey(EVP_PKEY* key)
    : m_key(key, EVP_PKEY_free)
{
}

RsaKey RsaKey::generate(int bits)
{
    // Checked before the cast, which would turn a negative number into a huge one.
    if (bits < 1024 || bits > 8192)
        throw AppError(domain, 1, "a key has 1024 to 8192 bits");
    ERR_clear_error();
    auto* key = EVP_RSA_gen(unsigned(bits));
    if (!key)
        throwOpenSslError(domain);
    return RsaKey(key);
}

RsaKey RsaKey::fromPublicPem(const QString& pem)
{
    // SubjectPublicKeyInfo fails here, because it begins with a nested sequence where PKCS #1 has
    // the modulus, and goes on to the second reader.
    const auto readPkcs1 = [](const unsigned char** position, long length) {
        return d2i_PublicKey(EVP_PKEY_RSA, nullptr, position, length);
    };
    const auto readWrapped = [](const unsigned char** position, long length) {
        return d2i_PUBKEY(nullptr, position, length);
    };
    return RsaKey(readKey(bodyOf(pem), readPkcs1, readWrapped));
}

RsaKey RsaKey::fromPrivatePem(const QString& pem)
{
    return RsaKey(readKey(bodyOf(pem), [](const unsigned char** position, long length) {
        // OpenSSL finds out by itself whether the bytes are PKCS #1 or PKCS #8, so one reader is
        // enough.
        return d2i_AutoPrivateKey(nullptr, position, length);
    }));
}

QString RsaKey::publicPem() const
{
    return armoured("PUBLIC KEY", exported(m_key.get(), EVP_PKEY_PUBLIC_KEY));
}

QString RsaKey::privatePem() const
{
    return armoured("RSA PRIVATE KEY", exported(m_key.get(), EVP_PKEY_KEYPAIR));
}

QByteArray RsaKey::encrypt(const QByteArray& data) const
{
    ERR_clear_error();
    const OpenSslKeyContext context(EVP_PKEY_CTX_new(m_key.get(), nullptr));
    require(EVP_PKEY_encrypt_init(context.get()));
    useOaep(context.get());
    return result(context.get(), EVP_PKEY_encrypt, data);
}

QByteArray RsaKey::decrypt(const QByteArray& data) const
{
    ERR_clear_error();
    const OpenSslKeyContext context(EVP_PKEY_CTX_new(m_key.get(), nullptr));
    require(EVP_PKEY_decrypt_init(context.get()));
    useOaep(context.get());
    return result(context.get(), EVP_PKEY_decrypt, data);
}

QByteArray RsaKey::sign(const QByteArray& message) const
{
    return signWithSha256(m_key.get(), message);
}

bool RsaKey::verify(const QByteArray& message, const QByteArray& signature) const
{
    // A signature of another length counts as one that doesn't match.
    return verifyWithSha256(m_key.get(), message, signature) == 1;
}
