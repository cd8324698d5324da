#include "Core/LuaAPI/HtmlText.h"

#include <QMap>
#include <QRegularExpression>

namespace {

/// Null when the reference means nothing.
QString meaning(const QString& reference)
{
    static const QMap<QString, QString> names { { "amp", "&" }, { "lt", "<" }, { "gt", ">" },
        { "quot", "\"" }, { "apos", "'" }, { "nbsp", QChar(QChar::Nbsp) } };
    static const QRegularExpression number("^#(?:[xX](\\+?[0-9a-fA-F]+)|(\\+?[0-9]+))\\z");
    const auto match = number.match(reference);
    if (!match.hasMatch())
        return names.value(reference);
    const bool isHexadecimal = match.capturedLength(1) > 0;
    bool fits = false;
    const char32_t character
        = match.captured(isHexadecimal ? 1 : 2).toUInt(&fits, isHexadecimal ? 16 : 10);
    const bool isCharacter
        = fits && character <= QChar::LastValidCodePoint && !QChar::isSurrogate(character);
    return isCharacter ? QString::fromUcs4(&character, 1) : QString();
}

}

QString HtmlText::encoded(QString text)
{
    return text.replace("&", "&amp;")
        .replace("<", "&lt;")
        .replace(">", "&gt;")
        .replace("\"", "&quot;")
        .replace("'", "&#39;");
}

QString HtmlText::decoded(const QString& text)
{
    static const QRegularExpression reference("&([^;]{0,8});");
    QString result;
    qsizetype position = 0;
    const auto next = [&] {
        // Checking all of the text each time would take hours for a long one.
        return reference.match(text, position, QRegularExpression::NormalMatch,
            QRegularExpression::DontCheckSubjectStringMatchOption);
    };
    for (auto match = next(); match.hasMatch(); match = next()) {
        result += QStringView(text).sliced(position, match.capturedStart() - position);
        const auto character = meaning(match.captured(1));
        // An "&" that begins nothing may stand before one that does.
        position = character.isNull() ? match.capturedStart() + 1 : match.capturedEnd();
        result += character.isNull() ? "&" : character;
    }
    return result + text.sliced(position);
}
