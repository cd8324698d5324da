#include "Core/Actions/ScriptExecutor.h"

#include "Core/Data/AppPaths.h"
#include "Core/Data/ShellEnvironment.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/StandardFolders.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Processes/ShellWord.h"
#include "Platform/Base/Values/UniqueId.h"

#include <QDir>
#include <QFileInfo>

namespace {

constexpr int commandNotFound = 127;

struct Interpreter {
    QString command;
    QStringList arguments;
};

/// The command that a script type stands for.
Interpreter interpreter(const std::optional<QString>& type)
{
    const auto text = type.value_or(QString()).trimmed();
    const auto word = text.toLower();
    if (word.isEmpty() || word == "shell")
        return { "bash", {} };
    if (word == "applescript")
        return { "osascript", {} };
    if (word == "javascript")
        return { "osascript", { "-l", "JavaScript" } };
    return { expandingTilde(text), {} };
}

bool isExecutable(const QString& path)
{
    const QFileInfo file(path);
    return file.isFile() && file.isExecutable();
}

/// The executable file of a command, or nothing.
std::optional<QString> executable(const QString& command, const std::optional<QString>& envPath)
{
    if (command.contains('/')) {
        const bool isUsable = QDir::isAbsolutePath(command) && isExecutable(command);
        return isUsable ? std::optional(command) : std::nullopt;
    }
    const auto searchPath = ShellEnvironment::buildEnvironment().value("PATH");
    for (const auto& folder : (envPath.value_or(QString()) + ':' + searchPath).split(':')) {
        const auto path = folder + '/' + command;
        if (QDir::isAbsolutePath(folder) && isExecutable(path))
            return path;
    }
    return std::nullopt;
}

QString workingDirectory(const std::optional<QString>& targetedURL, const QStringList& selected)
{
    if (targetedURL && Files::isFolder(*targetedURL))
        return *targetedURL;
    if (!selected.isEmpty()) {
        const auto parent = QFileInfo(selected.first()).path();
        if (Files::isFolder(parent))
            return parent;
    }
    return QDir::homePath();
}

/// The shell text that starts the interpreter with the script. `exec` keeps the process number,
/// so the script itself is the child that others wait for and end.
QString wrapper(const QString& program, const QStringList& arguments, const QString& script,
    const std::optional<QString>& envPath)
{
    const bool hasPath = envPath && !envPath->isEmpty();
    QStringList command { "exec", shellWord(program) };
    for (const auto& argument : arguments)
        command.append(shellWord(argument));
    command.append({ shellWord(script), "\"$@\"" });
    return QStringLiteral("#!/bin/bash\n")
        + (hasPath ? "export PATH=" + shellWord(*envPath) + ":\"$PATH\"\n" : "export PATH\n")
        + command.join(' ') + '\n';
}

void removeFolder(const QString& folder)
{
    try {
        Files::remove(folder);
    } catch (const std::exception& error) {
        Log::warning("[ScriptExecutor] Failed to remove ", folder, ": ", error);
    }
}

}

std::shared_ptr<Process> ScriptExecutor::runCustomScript(const ScriptInfo& info,
    const std::optional<QString>& targetedURL, const QStringList& selectedItemURLs,
    const ExecuteBlock& executeBlock, ScriptExecutionService::Completion completion)
{
    const auto [command, interpreterArguments] = interpreter(info.type);
    const auto program = executable(command, info.envPath);
    if (!program) {
        completion(commandNotFound,
            localized("找不到解释器「%@」。请先安装它，或在「脚本」标签页中换一个。", command));
        return nullptr;
    }

    // In the container, where no other user may plant or read anything: root may run these files.
    const auto folder = AppPaths::tmpDirectory() + "/script-" + uniqueId();
    const auto script = folder + "/script";
    const auto run = folder + "/run";
    try {
        Files::makeFolder(folder, 0700);
        Files::replaceContents(script, info.content.toUtf8(), 0600);
        Files::replaceContents(
            run, wrapper(*program, interpreterArguments, script, info.envPath).toUtf8(), 0600);
    } catch (const std::exception& error) {
        Log::error("[ScriptExecutor] Failed to write script: ", error);
        removeFolder(folder);
        completion(-1, errorText(error));
        return nullptr;
    }

    return executeBlock("/bin/sh", workingDirectory(targetedURL, selectedItemURLs),
        QStringList { run } + selectedItemURLs, true,
        [folder, completion = std::move(completion)](
            qint64 status, const std::optional<QString>& output) {
            removeFolder(folder);
            completion(status, output);
        });
}
