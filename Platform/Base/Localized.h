#pragma once

#include <QString>
#include <QStringList>

/// The text to use when no table has the key.
struct Fallback {
    QString text;
};

/// Answers the text in the language of the interface.
///
/// The Chinese text is the key; `%@` and `%d` (by position `%1$@`) are filled after the look-up,
/// in one pass, so a placeholder inside an inserted name stays as it is. In "%d {file|files}" the
/// number chooses the word: the first for 1, else the second.
/// ```
/// localized("未找到应用：%@", name)
/// localized(key, Fallback { title })
/// ```
QString localizedText(const QString& key, const QStringList& arguments);
QString localized(const QString& key, const Fallback& fallback);

namespace LocalizedArgument {
inline QString text(const QString& text) { return text; }
inline QString text(const char* text) { return QString::fromUtf8(text); }
template <class Number>
requires std::is_arithmetic_v<Number> QString text(Number number)
{
    return QString::number(number);
}
}

template <class... Arguments> QString localized(const char* text, const Arguments&... arguments)
{
    return localizedText(QString::fromUtf8(text), { LocalizedArgument::text(arguments)... });
}
template <class... Arguments> QString localized(const QString& text, const Arguments&... arguments)
{
    return localizedText(text, { LocalizedArgument::text(arguments)... });
}
