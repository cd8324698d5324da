#include "Core/Data/WrittenVariable.h"

#include "Platform/Base/Files/StandardFolders.h"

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

}

QStringList WrittenVariable::lines(const QString& text)
{
    // What stands in quotes or in a note is passed over.
    static const QRegularExpression next(
        R"re((?:"(?:\\.|[^"\\])*+"|'[^']*'|\\.|\s#.*)(*SKIP)(*FAIL)|)re"
        R"re((?:(?:;|&&)\s*export)?\s+(?=[A-Za-z_]\w*=))re");
    static const QRegularExpression exported(R"(^\s*export\s+)");
    QStringList lines;
    for (const auto& line : text.split('\n')) {
        const auto beginning = exported.match(line);
        if (!beginning.hasMatch()) {
            lines.append(line);
            continue;
        }
        for (const auto& variable : line.sliced(beginning.capturedEnd()).split(next))
            lines.append("export " + variable);
    }
    return lines;
}

std::optional<WrittenVariable> WrittenVariable::read(
    const QString& line, const QMap<QString, QString>& known)
{
    // Behind the value may stand `; export NAME`, also with `&&`, or a note.
    static const QRegularExpression form(
        R"re(^\s*(export\s+)?([A-Za-z_]\w*)\s*=\s*((?:"(?:\\.|[^"\\])*+"|'[^']*')?.*?)\s*)re"
        R"re((?:(?:;|&&)\s*export\s.*|(?<=\s)#\s.*)?$)re");
    const auto match = form.match(line);
    if (!match.hasMatch())
        return std::nullopt;
    WrittenVariable variable { match.captured(2) };
    const auto text = match.captured(3);

    const auto expanded = [&](const QString& part, const QRegularExpression& escaped) {
        static const QRegularExpression reference(
            R"re((?<!\\)\$(?|([A-Za-z_]\w*)|\{([A-Za-z_]\w*)\}))re");
        const auto literal = [&](qsizetype begin, qsizetype end) {
            return part.sliced(begin, end - begin).replace(escaped, "\\1");
        };
        QString value;
        qsizetype end = 0;
        for (const auto& found : reference.globalMatch(part)) {
            const auto name = found.captured(1);
            const bool isOldValue = name == variable.name;
            variable.holdsOldValue |= isOldValue;
            // The rest may be a password with a dollar in it.
            if (!isOldValue && !known.contains(name))
                continue;
            value += literal(end, found.capturedStart()) + known.value(name);
            end = found.capturedEnd();
        }
        return value + literal(end, part.size());
    };
    const bool isForShell = match.hasCaptured(1) || text.startsWith('"') || text.startsWith('\'')
        || text.contains('$' + variable.name) || text.contains("${" + variable.name);
    if (!isForShell) {
        // Passwords may hold all but this one, and quotes belong to the value, as in `{"a":"b"}`.
        static const QRegularExpression escapedBlank(R"(\\( ))");
        variable.value = expanded(text, escapedBlank);
    } else {
        // Here a note needs no space behind its mark, and another command may follow.
        static const QRegularExpression parts(
            R"re(;?\s+#.*|;$|\s*&&.*|"((?:\\.|[^"\\])*+)"|'([^']*)'|)re"
            R"re(((?:(?!;?\s+#|;$|\s*&&)(?:\\.|[^"'\\]))++|.))re");
        static const QRegularExpression escapedInQuotes(R"(\\([$`"\\]))");
        static const QRegularExpression escaped(R"(\\(.))");
        for (const auto& part : parts.globalMatch(text))
            variable.value += part.hasCaptured(1) ? expanded(part.captured(1), escapedInQuotes)
                : part.hasCaptured(2)             ? part.captured(2)
                                                  : expanded(part.captured(3), escaped);
    }
    // Where nothing stood before, the colon beside it would stand for the current folder.
    static const QRegularExpression outerColons(QStringLiteral("^:|:$"));
    if (variable.holdsOldValue && known.value(variable.name).isEmpty())
        variable.value.remove(outerColons);
    if (!text.startsWith('\''))
        variable.value = withHome(variable.value);
    return variable;
}
