#pragma once

#include <QByteArray>

/// Signatures of 64 bytes over keys of 32 bytes.
class Ed25519 {
public:
    static constexpr int keyLength = 32;

    struct KeyPair {
        QByteArray privateKey;
        QByteArray publicKey;
    };
    static KeyPair makeKeyPair();

    /// Throws for a key of another length.
    static QByteArray sign(const QByteArray& message, const QByteArray& privateKey);
    /// False also for a key or signature that is none.
    static bool verify(
        const QByteArray& message, const QByteArray& signature, const QByteArray& publicKey);
};
