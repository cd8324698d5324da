#include "Platform/Desktop/Look/PlainText.h"

#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Values/Characters.h"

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
    if (isShort && !Qt::mightBeRichText(text))
        return text;
    return "<span>" + shortened(text, longestTip).toHtmlEscaped().replace('\n', "<br>") + "</span>";
}

QString PlainText::shortened(const QString& original, qsizetype length)
{
    const auto text = shownNames(original);
    if (text.size() <= length)
        return text;
    // What follows may belong to the last character, such as the skin tone of an emoji.
    const Characters characters(text.left(length + 2));
    return characters.slice(0, characters.numberAt(length)).trimmed() + u'…';
}

QString PlainText::name(const QString& text)
{
    constexpr qsizetype longestName = 200;
    return isolated(shortened(text.simplified(), longestName));
}

QString PlainText::onOneLine(const QString& text)
{
    static const QRegularExpression breaks(QStringLiteral("\\s*[\\r\\n\\x{2028}\\x{2029}]\\s*"));
    return text.contains(breaks) ? QString(text).replace(breaks, QStringLiteral(" ")).trimmed()
                                 : text;
}

bool PlainText::isRightToLeft(QString message)
{
    // English quotes, Chinese ones and plain ones.
    static const QRegularExpression quoted(
        QStringLiteral(R"(“[^”]*”|\x{300c}[^\x{300d}]*\x{300d}|"[^"]*")"));
    return message.remove(quoted).isRightToLeft();
}

QString PlainText::isolated(QString name)
{
    static const QRegularExpression turns(QStringLiteral("[\\x{202a}-\\x{202e}]"));
    // Its own ends of such a part would end this one early.
    static const QRegularExpression parts(QStringLiteral("[\\x{2066}-\\x{2069}]"));
    name = shownNames(name).remove(parts);
    return name.contains(turns) ? u'\u2068' + name + u'\u2069' : name;
}

QString PlainText::wrapping(QString text)
{
    // After a run that is longer than any word comes an invisible place to break.
    static const QRegularExpression longRun(QStringLiteral("([\\x21-\\x7e]{16})(?=[\\x21-\\x7e])"));
    return text.replace(longRun, QStringLiteral("\\1\u200b"));
}
