#pragma once

#include <QByteArray>

/// AES with keys of 16, 24 or 32 bytes. Throws an AppError whose code is the cipher's own number,
/// such as for a wrong key.
class AesCipher {
public:
    static constexpr int blockLength = 16;
    /// Of the authenticated mode.
    static constexpr int nonceLength = 12;
    static constexpr int tagLength = 16;

    /// The last block is filled up by the rules of PKCS #7.
    enum class Mode { Chained, SingleBlocks };

    /// Single blocks need no initialisation vector.
    static QByteArray encrypt(
        Mode mode, const QByteArray& data, const QByteArray& key, const QByteArray& vector = {});
    static QByteArray decrypt(
        Mode mode, const QByteArray& data, const QByteArray& key, const QByteArray& vector = {});

    /// Nonce, encrypted data and tag in one.
    static QByteArray seal(const QByteArray& data, const QByteArray& key, const QByteArray& nonce);
    /// Throws when a single bit has changed.
    static QByteArray open(const QByteArray& sealed, const QByteArray& key);

    /// From the system's secure generator; throws when it fails.
    static QByteArray randomBytes(int count);
};
