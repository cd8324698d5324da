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

std::optional<WrittenVariable> WrittenVariable::read(
    const QString& line, const QMap<QString, QString>& known)
{
    // Behind the value may stand `; export NAME` or a note.
    static const QRegularExpression form(
        R"re(^\s*(?:export\s+)?([A-Za-z_]\w*)\s*=\s*(["']?)(.*?)\2\s*)re"
        R"re((?:;\s*export\s.*|(?<=\s)#\s.*)?$)re");
    const auto match = form.match(line);
    if (!match.hasMatch())
        return std::nullopt;
    WrittenVariable variable { match.captured(1), match.captured(3) };
    if (match.captured(2) == "'")
        return variable;

    // Without quotes, passwords may hold all but this one.
    static const QRegularExpression escapedBlank(R"(\\( ))");
    static const QRegularExpression escapedInQuotes(R"(\\([$`"\\]))");
    const auto& escaped = match.captured(2).isEmpty() ? escapedBlank : escapedInQuotes;
    const auto literal = [&](qsizetype begin, qsizetype end) {
        return variable.value.sliced(begin, end - begin).replace(escaped, "\\1");
    };
    static const QRegularExpression reference(
        R"re((?<!\\)\$(?|([A-Za-z_]\w*)|\{([A-Za-z_]\w*)\}))re");
    QString value;
    qsizetype end = 0;
    for (const auto& found : reference.globalMatch(variable.value)) {
        const auto name = found.captured(1);
        const bool isOldValue = name == variable.name;
        variable.holdsOldValue |= isOldValue;
        // The rest may be a password with a dollar in it.
        if (!isOldValue && !known.contains(name))
            continue;
        value += literal(end, found.capturedStart()) + known.value(name);
        end = found.capturedEnd();
    }
    value += literal(end, variable.value.size());
    // As in `"$HOME"/go` and `"$HOME/bin":$PATH`. Elsewhere they may belong to JSON.
    const bool hasQuotedParts = variable.value.startsWith('"') && variable.value.count('"') > 1;
    if (hasQuotedParts || variable.holdsOldValue)
        value.remove('"');
    // Where nothing stood before, the colon beside it would stand for the current folder.
    static const QRegularExpression outerColons(QStringLiteral("^:|:$"));
    if (variable.holdsOldValue && known.value(variable.name).isEmpty())
        value.remove(outerColons);
    variable.value = withHome(value);
    return variable;
}
