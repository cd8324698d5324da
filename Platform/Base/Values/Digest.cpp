#include "Platform/Base/Values/Digest.h"

#include "Platform/Base/AppError.h"
#include "Platform/Base/Files/RegularFile.h"

#include <openssl/evp.h>

namespace {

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
    if (success != 1)
        throw AppError("Digest", 1, "Digest not available");
}

}

struct Digest::State {
    std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> context { EVP_MD_CTX_new(),
        &EVP_MD_CTX_free };
};

Digest::Digest(Algorithm algorithm)
    : m_state(std::make_unique<State>())
{
    require(EVP_DigestInit_ex(m_state->context.get(), methodOf(algorithm), nullptr));
}

Digest::~Digest() = default;

void Digest::add(QByteArrayView piece)
{
    require(EVP_DigestUpdate(m_state->context.get(), piece.data(), piece.size()));
}

QByteArray Digest::result()
{
    QByteArray digest(EVP_MAX_MD_SIZE, Qt::Uninitialized);
    unsigned length = 0;
    require(EVP_DigestFinal_ex(
        m_state->context.get(), reinterpret_cast<unsigned char*>(digest.data()), &length));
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
