#include "Core/Data/ShellEnvironment.h"

#include "Core/Data/Preferences.h"
#include "Platform/Base/Processes/ProcessEnvironment.h"

#include <QDir>

namespace {

constexpr auto systemFolders = "/usr/bin:/bin:/usr/sbin:/sbin";

/// Where people install programs that the session's own PATH may lack.
QStringList commonFolders()
{
    return { "/usr/local/bin", "/opt/homebrew/bin", "/opt/homebrew/sbin", "/usr/local/opt/ruby/bin",
        "/opt/local/bin", QDir::homePath() + "/.local/bin" };
}

/// The search path: what the process has, and further folders behind it, each once.
class SearchPath {
public:
    explicit SearchPath(const QString& base)
        : m_path(base)
        , m_known(base.split(':'))
    {
    }

    void add(const QStringList& folders)
    {
        for (const auto& folder : folders) {
            if (folder.isEmpty() || m_known.contains(folder))
                continue;
            m_known.append(folder);
            m_path.append(':' + folder);
        }
    }

    const QString& text() const { return m_path; }

private:
    QString m_path;
    QStringList m_known;
};

/// The lines KEY=VALUE of the preferences, in their order.
QList<std::pair<QString, QString>> preferredVariables()
{
    QList<std::pair<QString, QString>> variables;
    for (const auto& rawLine : Preferences::shellEnvironment.value().split('\n')) {
        const auto line = rawLine.trimmed();
        const auto name = line.section('=', 0, 0).trimmed();
        if (!line.startsWith('#') && line.contains('=') && !name.isEmpty())
            variables.append({ name, line.section('=', 1).trimmed() });
    }
    return variables;
}

}

ShellEnvironment::Variables ShellEnvironment::buildEnvironment(
    const std::optional<Variables>& extra)
{
    auto environment = ProcessEnvironment::all();
    const auto ownPath = environment.value("PATH");
    SearchPath path(ownPath.isEmpty() ? systemFolders : ownPath);
    path.add(commonFolders());

    auto variables = preferredVariables();
    const auto more = extra.value_or(Variables());
    for (auto variable = more.begin(); variable != more.end(); ++variable)
        variables.append({ variable.key(), variable.value() });
    for (const auto& [name, value] : variables) {
        if (name == "PATH")
            path.add(value.split(':'));
        else
            environment.insert(name, value);
    }
    environment.insert("PATH", path.text());
    return environment;
}
