#pragma once

#include <optional>
#include <QByteArray>
#include <QString>

/// Bytes as text, in the standard alphabet with padding.
class Base64 {
public:
    static QString text(const QByteArray& bytes) { return QString::fromLatin1(bytes.toBase64()); }

    /// Strict: nothing unless it is exactly what `text` would write for the bytes.
    static std::optional<QByteArray> bytes(const QString& text)
    {
        const auto characters = text.toUtf8();
        const auto bytes = QByteArray::fromBase64(characters);
        return bytes.toBase64() == characters ? std::optional(bytes) : std::nullopt;
    }
};
