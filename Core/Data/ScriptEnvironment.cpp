/*
 * Converts a script's variables between the text that people edit, the shorter stored form and the
 * values for a run. The constructor gives a bare search path its name back, and `stored` takes it
 * off again. `variables` evaluates the lines anew at each call, and `searchPath` and `others`
 * divide its result between them.
 */
#include "Core/Data/ScriptEnvironment.h"

#include "Core/Data/WrittenVariable.h"

#include <QRegularExpression>

namespace {

const auto searchPathName = QStringLiteral("PATH");
const auto pathPrefix = QStringLiteral("PATH=");

/// No stored search path has a line break or begins like a variable.
bool isWrittenOut(const QString& stored)
{
    static const QRegularExpression variable(QStringLiteral("\\A[A-Za-z_][A-Za-z0-9_]*="));
    return stored.contains('\n') || variable.match(stored).hasMatch();
}

}

ScriptEnvironment::ScriptEnvironment(const std::optional<QString>& stored)
    : m_lines(stored.value_or(QString()))
{
    // "/opt/a:/opt/b" becomes "PATH=/opt/a:/opt/b"; "A=1" stays as it is.
    if (!m_lines.isEmpty() && !isWrittenOut(m_lines))
        m_lines.prepend(pathPrefix);
}

std::optional<QString> ScriptEnvironment::stored(const QString& lines)
{
    const auto text = lines.trimmed();
    if (text.isEmpty() || text == pathPrefix)
        return std::nullopt;
    const auto path = text.startsWith(pathPrefix) ? text.sliced(pathPrefix.size()) : QString();
    // A path such as "x=1/bin" keeps its name, or it would be read back as a variable x.
    if (!path.isEmpty() && !isWrittenOut(path))
        return path;
    // Text such as "# note" gets a line break, or the constructor would put PATH= before it;
    // `lines` trims it off.
    return isWrittenOut(text) ? text : text + '\n';
}

ShellEnvironment::Variables ScriptEnvironment::variables() const
{
    // `known` holds the whole environment and each value read so far; `variables` gets only what
    // the lines set.
    auto known = ShellEnvironment::buildEnvironment();
    ShellEnvironment::Variables variables;
    WrittenVariable::readAll(m_lines, known, [&](const WrittenVariable& variable) {
        const bool isSearchPath = variable.name == searchPathName;
        if (isSearchPath && variable.value.isEmpty())
            return;
        // "PATH=/a" followed by "PATH=/b" gives "/a:/b". A value that holds the old one replaces
        // it, or those folders would come twice.
        const bool addsFolders
            = isSearchPath && !variable.holdsOldValue && variables.contains(searchPathName);
        const auto value
            = addsFolders ? variables[searchPathName] + ':' + variable.value : variable.value;
        variables.insert(variable.name, value);
        known.insert(variable.name, value);
    });
    return variables;
}

QString ScriptEnvironment::searchPath() const
{
    const auto path = variables().value(searchPathName);
    // Those of all scripts follow anyway.
    const auto usual = ':' + ShellEnvironment::buildEnvironment().value(searchPathName);
    // With "/usr/bin:/bin" as the usual path, "/a:/usr/bin:/bin" leaves "/a". Usual folders in
    // front, as from "$PATH:/a", stay.
    const auto own = path.endsWith(usual) ? path.chopped(usual.size()) : path;
    // An empty part, as behind a colon at the end, would be the folder of the selected files.
    return own.split(':', Qt::SkipEmptyParts).join(':');
}

ShellEnvironment::Variables ScriptEnvironment::others() const
{
    auto others = variables();
    others.remove(searchPathName);
    return others;
}
