#pragma once

#include <memory>
#include <QString>

struct evp_pkey_st;

/// A private or public key on the curve P-256. Signatures are over the message's SHA-256 and stand
/// in DER. What fails is thrown as an AppError.
class EcdsaKey {
public:
    /// As PKCS #8 or SEC 1; one behind a password is refused.
    static EcdsaKey fromPrivatePem(const QString& pem);
    /// As SubjectPublicKeyInfo.
    static EcdsaKey fromPublicPem(const QString& pem);

    QByteArray sign(const QByteArray& message) const;
    /// Throws for bytes that are no signature at all.
    bool verify(const QByteArray& message, const QByteArray& signature) const;

private:
    explicit EcdsaKey(evp_pkey_st* key);

    std::shared_ptr<evp_pkey_st> m_key;
};
