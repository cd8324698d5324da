#include "Platform/Base/Values/PercentEncoding.h"

#include <QRegularExpression>
#include <QUrl>

QString PercentEncoding::encoded(const QString& text)
{
    return QString::fromLatin1(QUrl::toPercentEncoding(text, "!$&'()*+,;=:@/?"));
}

std::optional<QString> PercentEncoding::decoded(const QString& text)
{
    static const QRegularExpression malformed("%(?![0-9A-Fa-f]{2})");
    if (text.contains(malformed))
        return std::nullopt;
    const auto bytes = QByteArray::fromPercentEncoding(text.toUtf8());
    return bytes.isValidUtf8() ? std::optional(QString::fromUtf8(bytes)) : std::nullopt;
}
