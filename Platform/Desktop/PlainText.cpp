/*
 * Prepares texts for places where Qt might read markup in them, or where they would be too long.
 */
#include "Platform/Desktop/PlainText.h"

#include <algorithm>
#include <QRegularExpression>
#include <QTextDocument>

QString PlainText::toolTip(const QString& text)
{
    constexpr qsizetype longestLine = 100;
    constexpr qsizetype longestTip = 1000;
    const auto lines = QStringView(text).split(u'\n');
    const bool isShort
        = std::ranges::all_of(lines, [](QStringView line) { return line.size() <= longestLine; });
    // A line of 120 characters also takes the way below, since Qt wraps only rich text in tool
    // tips.
    if (isShort && !Qt::mightBeRichText(text))
        return text;
    // Shortened before escaping, so that no "&amp;" is cut in half.
    return "<span>" + shortened(text, longestTip).toHtmlEscaped().replace('\n', "<br>") + "</span>";
}

QString PlainText::shortened(const QString& text, qsizetype length)
{
    // The mark comes on top, so the result can have length + 1 characters.
    return text.size() > length ? text.left(length).trimmed() + u'…' : text;
}

QString PlainText::name(const QString& text)
{
    constexpr qsizetype longestName = 200;
    return shortened(text.simplified(), longestName);
}

QString PlainText::wrapping(QString text)
{
    // After a run that is longer than any word comes an invisible place to break.
    static const QRegularExpression longRun(QStringLiteral("([\\x21-\\x7e]{16})(?=[\\x21-\\x7e])"));
    // A run of 40 gets breaks after 16 and 32; one of exactly 16 gets none.
    return text.replace(longRun, QStringLiteral("\\1\u200b"));
}
