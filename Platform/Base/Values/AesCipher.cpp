#include "Platform/Base/Values/AesCipher.h"

#include "Platform/Base/Values/OpenSsl.h"

#include <openssl/rand.h>

namespace {

using Context = OpenSslOwned<EVP_CIPHER_CTX, EVP_CIPHER_CTX_free>;

enum Direction { Decrypting = 0, Encrypting = 1 };

void require(int success)
{
    if (success != 1)
        throwOpenSslError("AesCipher");
}

const EVP_CIPHER* cipher(AesCipher::Mode mode, qsizetype keyLength)
{
    const bool isChained = mode == AesCipher::Mode::Chained;
    switch (keyLength) {
    case 16: return isChained ? EVP_aes_128_cbc() : EVP_aes_128_ecb();
    case 24: return isChained ? EVP_aes_192_cbc() : EVP_aes_192_ecb();
    default: return isChained ? EVP_aes_256_cbc() : EVP_aes_256_ecb();
    }
}

const EVP_CIPHER* authenticatedCipher(qsizetype keyLength)
{
    switch (keyLength) {
    case 16: return EVP_aes_128_gcm();
    case 24: return EVP_aes_192_gcm();
    default: return EVP_aes_256_gcm();
    }
}

/// Everything but the end, where ciphers differ.
struct Run {
    Run(Direction direction, const EVP_CIPHER* cipher, const QByteArray& data,
        const QByteArray& key, const QByteArray& vector)
        : context(EVP_CIPHER_CTX_new())
        , output(data.size() + AesCipher::blockLength, Qt::Uninitialized)
    {
        ERR_clear_error();
        require(EVP_CipherInit_ex(context.get(), cipher, nullptr, openSslInput(key),
            vector.isEmpty() ? nullptr : openSslInput(vector), direction));
        require(EVP_CipherUpdate(
            context.get(), openSslOutput(output), &length, openSslInput(data), int(data.size())));
    }

    QByteArray finish()
    {
        int rest = 0;
        require(EVP_CipherFinal_ex(context.get(), openSslOutput(output) + length, &rest));
        output.truncate(length + rest);
        return output;
    }

    Context context;
    QByteArray output;
    int length = 0;
};

}

QByteArray AesCipher::encrypt(
    Mode mode, const QByteArray& data, const QByteArray& key, const QByteArray& vector)
{
    return Run(Encrypting, cipher(mode, key.size()), data, key, vector).finish();
}

QByteArray AesCipher::decrypt(
    Mode mode, const QByteArray& data, const QByteArray& key, const QByteArray& vector)
{
    return Run(Decrypting, cipher(mode, key.size()), data, key, vector).finish();
}

QByteArray AesCipher::seal(const QByteArray& data, const QByteArray& key, const QByteArray& nonce)
{
    Run run(Encrypting, authenticatedCipher(key.size()), data, key, nonce);
    const auto encrypted = run.finish();
    QByteArray tag(tagLength, Qt::Uninitialized);
    require(EVP_CIPHER_CTX_ctrl(run.context.get(), EVP_CTRL_GCM_GET_TAG, tagLength, tag.data()));
    return nonce + encrypted + tag;
}

QByteArray AesCipher::open(const QByteArray& sealed, const QByteArray& key)
{
    if (sealed.size() < nonceLength + tagLength)
        throw AppError("AesCipher", 1, "data too short");
    const auto data = sealed.mid(nonceLength, sealed.size() - nonceLength - tagLength);
    auto tag = sealed.right(tagLength);
    Run run(Decrypting, authenticatedCipher(key.size()), data, key, sealed.left(nonceLength));
    require(EVP_CIPHER_CTX_ctrl(run.context.get(), EVP_CTRL_GCM_SET_TAG, tagLength, tag.data()));
    int rest = 0;
    // No reason is given for a tag that doesn't match.
    if (EVP_CipherFinal_ex(run.context.get(), openSslOutput(run.output) + run.length, &rest) != 1)
        throw AppError("AesCipher", 1, "authentication failed");
    run.output.truncate(run.length + rest);
    return run.output;
}

QByteArray AesCipher::randomBytes(int count)
{
    QByteArray random(count, Qt::Uninitialized);
    ERR_clear_error();
    require(RAND_bytes(openSslOutput(random), count));
    return random;
}
