#include "Core/Data/WrittenVariable.h"

#include "Platform/Base/Files/StandardFolders.h"

#include <optional>
#include <QRegularExpression>
#include <QStringList>

namespace {

QString withHome(const QString& value)
{
    // `server:~/folder` lies on another computer.
    if (!value.startsWith('~') && !value.startsWith('/'))
        return value;
    auto folders = value.split(':');
    for (auto& folder : folders)
        folder = expandingTilde(folder);
    return folders.join(':');
}

/// Goes through a line from left to right.
class LineReader {
public:
    LineReader(const QString& line, const QMap<QString, QString>& known)
        : m_line(line)
        , m_known(known)
    {
    }

    /// Nothing at the end, and where something else than a variable follows.
    std::optional<WrittenVariable> next()
    {
        // Before it may stand another command, and `export NAME` for the one before.
        static const QRegularExpression beginning(
            R"re([\s;&]*(?:export(?:\s+[A-Za-z_]\w*)+\s*(?:;|&&)[\s;&]*)*)re"
            R"re((export\s+)?([A-Za-z_]\w*)\s*=(?:\s++(?!#\s|[A-Za-z_]\w*=))?+)re");
        const auto match = matchHere(beginning);
        if (!match.hasMatch())
            return std::nullopt;
        m_position = match.capturedEnd();
        m_variable = { match.captured(2) };
        const auto& name = m_variable.name;

        static const QRegularExpression end(R"re(\s+#\s|\s*(?:;|&&)\s*export\s|\s*$)re");
        const auto text = m_line.sliced(m_position, m_line.indexOf(end, m_position) - m_position);
        m_isForShell |= match.hasCaptured(1) || text.startsWith('"') || text.startsWith('\'')
            || text.contains('$' + name) || text.contains("${" + name);
        if (m_isForShell) {
            m_variable.value = valueForShell();
        } else {
            // Passwords may hold all but this one, and quotes belong to the value, as in JSON.
            m_variable.value = expanded(text.trimmed(), u" ");
            m_position += text.size();
        }
        // Where nothing stood before, the colon beside it would stand for the current folder.
        static const QRegularExpression outerColons(QStringLiteral("^:|:$"));
        if (m_variable.holdsOldValue && m_known.value(name).isEmpty())
            m_variable.value.remove(outerColons);
        if (!text.startsWith('\''))
            m_variable.value = withHome(m_variable.value);
        return m_variable;
    }

private:
    QRegularExpressionMatch matchHere(const QRegularExpression& expected) const
    {
        return expected.match(m_line, m_position, QRegularExpression::NormalMatch,
            QRegularExpression::AnchorAtOffsetMatchOption);
    }

    QString valueForShell()
    {
        // Here a note needs no space behind its mark, and another variable or command may follow.
        static const QRegularExpression end(
            R"re(\s+#|\s*(?:;|&&)(?=\s|$|export\s|[A-Za-z_]\w*=)|\s+(?=[A-Za-z_]\w*=))re"
            R"re(|(?:\s+\\)?\s*$)re");
        static const QRegularExpression part(
            R"re("((?:\\.|[^"\\])*+)"|'([^']*)'|((?:\\.|[^\s;&"'\\])++|.))re");
        QString value;
        while (!matchHere(end).hasMatch()) {
            const auto match = matchHere(part);
            value += match.hasCaptured(1) ? expanded(match.captured(1), u"$`\"\\")
                : match.hasCaptured(2)    ? match.captured(2)
                                          : expanded(match.captured(3), {});
            m_position = match.capturedEnd();
        }
        return value;
    }

    /// With the values of known variables, and without backslashes before these signs, or before
    /// any when none are named.
    QString expanded(const QString& part, QStringView signs)
    {
        static const QRegularExpression special(
            R"re(\\(.)|\$(?|([A-Za-z_]\w*)|\{([A-Za-z_]\w*)\}))re");
        const auto meaning = [&](const QRegularExpressionMatch& found) {
            const auto sign = found.captured(1);
            if (!sign.isEmpty())
                return signs.isEmpty() || signs.contains(sign) ? sign : found.captured();
            const auto name = found.captured(2);
            const bool isOldValue = name == m_variable.name;
            m_variable.holdsOldValue |= isOldValue;
            // The rest may be a password with a dollar in it.
            return isOldValue || m_known.contains(name) ? m_known.value(name) : found.captured();
        };
        QString value;
        qsizetype end = 0;
        for (const auto& found : special.globalMatch(part)) {
            value += part.sliced(end, found.capturedStart() - end) + meaning(found);
            end = found.capturedEnd();
        }
        return value + part.sliced(end);
    }

    const QString& m_line;
    const QMap<QString, QString>& m_known;
    qsizetype m_position = 0;
    WrittenVariable m_variable;
    /// Once something shows that, it holds for the rest of the line.
    bool m_isForShell = false;
};

}

void WrittenVariable::readAll(const QString& lines, const QMap<QString, QString>& known,
    const std::function<void(const WrittenVariable& variable)>& take)
{
    // `/folder${NAME:+:$NAME}` leaves out the colon where nothing stood before, as is done anyway.
    static const QRegularExpression addition(R"re(\$\{([A-Za-z_]\w*):?\+(:?)\$\{?\1\}?(:?)\})re");
    for (const auto& part : QString(lines).replace(addition, "\\2${\\1}\\3").split('\n')) {
        // Web pages put spaces of their own before it.
        const auto line = part.trimmed();
        LineReader reader(line, known);
        while (const auto variable = reader.next())
            take(*variable);
    }
}
