#include "Core/Data/ShellEnvironment.h"

#include "Core/Data/Preferences.h"
#include "Core/Data/WrittenVariable.h"
#include "Platform/Base/Files/StandardFolders.h"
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

/// A profile that adds a folder to an unset variable leaves an empty part beside the colon. That
/// would be the folder of the selected files, and scripts would run what lies in an unpacked
/// archive.
ShellEnvironment::Variables sessionVariables()
{
    auto variables = ProcessEnvironment::all();
    for (const auto* name : { "PATH", "LD_LIBRARY_PATH", "PYTHONPATH" }) {
        const auto path = variables.find(name);
        if (path != variables.end())
            *path = path->split(':', Qt::SkipEmptyParts).join(':');
    }
    return variables;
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

}

ShellEnvironment::Variables ShellEnvironment::buildEnvironment(
    const std::optional<Variables>& extra)
{
    auto environment = sessionVariables();
    const auto ownPath = environment.value("PATH");
    SearchPath path(ownPath.isEmpty() ? systemFolders : ownPath);
    path.add(commonFolders());
    environment.insert("PATH", path.text());
    const auto add = [&](const QString& name, const QString& value) {
        if (name == "PATH")
            path.add(value.split(':'));
        environment.insert(name, name == "PATH" ? path.text() : value);
    };

    const auto addWritten = [&](const WrittenVariable& variable) {
        // Who writes `PATH=/folder:$PATH` says what comes first. No other folder gets lost.
        if (variable.name == "PATH" && variable.holdsOldValue) {
            path = SearchPath(variable.value);
            add("PATH", environment["PATH"]);
        } else {
            add(variable.name, variable.value);
        }
    };
    WrittenVariable::readAll(Preferences::shellEnvironment.value(), environment, addWritten);
    const auto more = extra.value_or(Variables());
    for (auto variable = more.begin(); variable != more.end(); ++variable)
        add(variable.key(), variable.value());
    return environment;
}

ShellEnvironment::Variables ShellEnvironment::forRoot(Variables environment)
{
    constexpr uint root = 0;
    const auto home = homeFolder(root);
    environment.insert("XDG_CONFIG_HOME", home + "/.config");
    environment.insert("XDG_DATA_HOME", home + "/.local/share");
    environment.insert("XDG_STATE_HOME", home + "/.local/state");
    environment.insert("XDG_CACHE_HOME", home + "/.cache");
    // What is kept for a session goes there, too. Only the display stays in the user's folder.
    const auto display = environment.value("WAYLAND_DISPLAY");
    if (!display.isEmpty() && !display.startsWith('/'))
        environment.insert("WAYLAND_DISPLAY", environment["XDG_RUNTIME_DIR"] + '/' + display);
    environment.insert("XDG_RUNTIME_DIR", home + "/.cache");
    return environment;
}
