/*
 * Escapes and unescapes query text as UTF-8 bytes, turning away malformed escapes before it
 * decodes.
 */
#include "Platform/Base/Values/PercentEncoding.h"

#include "Platform/Base/Values/Utf8.h"

#include <QRegularExpression>
#include <QUrl>

QString PercentEncoding::encoded(const QString& text)
{
    return QString::fromLatin1(QUrl::toPercentEncoding(text, "!$&'()*+,;=:@/?"));
}

std::optional<QString> PercentEncoding::decoded(const QString& text)
{
    // "%4" and "%zz" match, "%41" doesn't.
    static const QRegularExpression malformed("%(?![0-9A-Fa-f]{2})");
    if (text.contains(malformed))
        return std::nullopt;
    return textIfUtf8(QByteArray::fromPercentEncoding(text.toUtf8()));
}
