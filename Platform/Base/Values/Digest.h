#pragma once

#include <memory>
#include <QByteArrayView>
#include <QString>

/// The digest of data that arrives in pieces.
class Digest {
public:
    enum class Algorithm { MD5, SHA1, SHA256, SHA512 };

    explicit Digest(Algorithm algorithm);
    ~Digest();

    void add(QByteArrayView piece);
    /// Ends the digest; nothing can be added afterwards.
    QByteArray result();

    static QByteArray of(QByteArrayView data, Algorithm algorithm = Algorithm::SHA256);
    /// Throws FileError; only regular files can be read.
    static QByteArray ofFile(const QString& path, Algorithm algorithm = Algorithm::SHA256);

    /// The message's authentication code (HMAC). Any key will do, also an empty one.
    static QByteArray authenticationCode(
        const QByteArray& message, const QByteArray& key, Algorithm algorithm);
    /// A key made of a password by PBKDF2 with HMAC-SHA-256.
    static QByteArray keyOfPassword(
        const QByteArray& password, const QByteArray& salt, quint32 rounds, int length);

private:
    struct State;
    std::unique_ptr<State> m_state;
};
