#include "Core/Data/ScriptEnvironment.h"

#include <QRegularExpression>
#include <QStringList>

namespace {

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
    if (!m_lines.isEmpty() && !isWrittenOut(m_lines))
        m_lines.prepend(pathPrefix);
}

std::optional<QString> ScriptEnvironment::stored(const QString& lines)
{
    const auto text = lines.trimmed();
    if (text.isEmpty() || text == pathPrefix)
        return std::nullopt;
    const auto path = text.startsWith(pathPrefix) ? text.sliced(pathPrefix.size()) : QString();
    if (!path.isEmpty() && !isWrittenOut(path))
        return path;
    return isWrittenOut(text) ? text : text + '\n';
}

QList<std::pair<QString, QString>> ScriptEnvironment::variables() const
{
    // Lines copied from a shell's profile count, too. The quotes around a value are none of it.
    static const QRegularExpression variable(
        R"re(^\s*(?:export\s+)?([A-Za-z_][A-Za-z0-9_]*)\s*=\s*(?|"(.*)"|'(.*)'|(.*?))\s*$)re");
    QList<std::pair<QString, QString>> variables;
    for (const auto& line : m_lines.split('\n')) {
        if (const auto match = variable.match(line); match.hasMatch())
            variables.append({ match.captured(1), match.captured(2) });
    }
    return variables;
}

QString ScriptEnvironment::searchPath() const
{
    QStringList folders;
    for (const auto& [name, value] : variables()) {
        if (name == "PATH" && !value.isEmpty())
            folders.append(value);
    }
    return folders.join(':');
}

QList<std::pair<QString, QString>> ScriptEnvironment::others() const
{
    auto others = variables();
    others.removeIf([](const auto& variable) { return variable.first == "PATH"; });
    return others;
}
