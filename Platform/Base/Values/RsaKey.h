#pragma once

#include <memory>
#include <QString>

struct evp_pkey_st;

/// A private or public RSA key. What fails is thrown as an AppError.
class RsaKey {
public:
    /// From 1024 to 8192 bits; the larger ones take many seconds.
    static RsaKey generate(int bits);
    /// The structure of PKCS #1 in Base64, also as PKCS #8 or SubjectPublicKeyInfo, between the
    /// armour lines of PUBLIC KEY, PRIVATE KEY or RSA PRIVATE KEY.
    static RsaKey fromPublicPem(const QString& pem);
    static RsaKey fromPrivatePem(const QString& pem);

    /// Both hold the structure of PKCS #1.
    QString publicPem() const;
    QString privatePem() const;

    // With OAEP and SHA-256.
    QByteArray encrypt(const QByteArray& data) const;
    QByteArray decrypt(const QByteArray& data) const;

    // By PKCS #1 v1.5 with SHA-256.
    QByteArray sign(const QByteArray& message) const;
    bool verify(const QByteArray& message, const QByteArray& signature) const;

private:
    explicit RsaKey(evp_pkey_st* key);

    std::shared_ptr<evp_pkey_st> m_key;
};
