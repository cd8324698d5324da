#pragma once

#include <optional>
#include <QByteArrayView>
#include <QString>
#include <QStringDecoder>

/// The text of these bytes, in which a U+FEFF at the beginning stays. `QString::fromUtf8` would
/// take it for a byte-order mark.
inline QString textFromUtf8(QByteArrayView bytes)
{
    QStringDecoder decode(QStringDecoder::Utf8, QStringDecoder::Flag::ConvertInitialBom);
    return decode(bytes);
}

/// The same; nothing when they aren't UTF-8.
inline std::optional<QString> textIfUtf8(QByteArrayView bytes)
{
    return bytes.isValidUtf8() ? std::optional(textFromUtf8(bytes)) : std::nullopt;
}
