#pragma once

#include <QByteArray>
#include <QString>

/// What the publisher signs of an update. Version and build are part of it, so an old archive can't
/// be offered as a new one. Application and installer both check it.
struct SignedUpdate {
    /// How the installer ends when an archive isn't what was signed.
    static constexpr int refusalStatus = 2;

    QString version;
    QString build;
    qint64 length = 0;
    /// In lower-case hexadecimal digits.
    QString sha256;

    QByteArray signedText() const;
    /// `signature` and `key` in Base64.
    bool isSigned(const QString& signature, const QString& key) const;
};
