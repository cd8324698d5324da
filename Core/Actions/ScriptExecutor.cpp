#include "Core/Actions/ScriptExecutor.h"

#include "Core/Actions/MenuActionError.h"
#include "Core/Actions/ScriptFolder.h"
#include "Core/Data/ScriptEnvironment.h"
#include "Core/Data/ShellEnvironment.h"
#include "Platform/Base/Files/FileAddress.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Files/StandardFolders.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Processes/ChildOutput.h"
#include "Platform/Base/Processes/ProcessFacts.h"
#include "Platform/Base/Processes/ProcessHandle.h"
#include "Platform/Base/Processes/ProcessTree.h"
#include "Platform/Base/Processes/ShellWord.h"
#include "Platform/Base/Queues/GlobalQueue.h"

#include <algorithm>
#include <QCoreApplication>
#include <QDir>
#include <QFileInfo>
#include <QRegularExpression>

namespace {

constexpr int commandNotFound = 127;

struct Interpreter {
    QString command;
    QStringList arguments;
};

const auto standardShell = QStringLiteral("bash");

/// What people paste often doesn't name its interpreter. For a shell, `import os` is a picture of
/// the screen, and nobody gets another click until it is taken.
bool isPython(const QString& content)
{
    static const QRegularExpression beginning(QStringLiteral(
        R"(^(?:\s|#.*\n)*+(?:r?"""|r?'''|from \S+ import |)"
        R"(import (?!\S+\.(?:png|jpe?g|gif|webp|tiff?|bmp|pdf)\b)[\w.]+(?:[\s,;]|$)))"));
    return beginning.match(content).hasMatch();
}

/// The command after `#!` at the start of a script, else the one for its language.
Interpreter namedByScript(const QString& content)
{
    static const QRegularExpression spaces(QStringLiteral("\\s+"));
    // What people paste often begins with an empty line, and "#! Lists the files" is a remark.
    static const QRegularExpression firstLine(QStringLiteral(R"(^\s*#![ \t]*(/.*))"));
    auto words = firstLine.match(content).captured(1).split(spaces, Qt::SkipEmptyParts);
    if (words.isEmpty())
        return { isPython(content) ? "python3" : standardShell, {} };
    // `env` looks the next word up, as is done here anyway; it is needed for options and variables.
    if (words.size() > 1 && words.first().endsWith("/env")) {
        if (words[1] == "-S")
            words.removeAt(1);
        if (words.size() > 1 && !words[1].startsWith('-') && !words[1].contains('='))
            words.removeFirst();
    }
    const auto command = words.takeFirst();
    const auto name = command.section('/', -1);
    // People begin scripts for bash with this name, too.
    if (name == "sh")
        return { standardShell, words };
    // Systems differ in where they keep a program, and many have no /usr/bin/python any more.
    const bool isOfSystem = command.startsWith("/usr/") || command.startsWith("/bin/");
    return { isOfSystem && !Files::exists(command) ? name : command, words };
}

Interpreter interpreter(const ScriptInfo& info)
{
    const auto text = info.type.value_or(QString()).trimmed();
    const auto word = text.toLower();
    // Scripts of the library say "bash", and that stays when another one is written over them.
    if (word.isEmpty() || word == "shell" || word == standardShell)
        return namedByScript(info.content);
    if (word == "applescript")
        return { "osascript", {} };
    if (word == "javascript")
        return { "node", {} };
    return { expandingTilde(text), {} };
}

bool isExecutable(const QString& path)
{
    const QFileInfo file(path);
    return file.isFile() && file.isExecutable();
}

/// The executable file of a command, or nothing.
std::optional<QString> executable(const QString& command, const QString& itemPath)
{
    if (command.contains('/')) {
        const bool isUsable = QDir::isAbsolutePath(command) && isExecutable(command);
        return isUsable ? std::optional(command) : std::nullopt;
    }
    const auto searchPath = ShellEnvironment::buildEnvironment().value("PATH");
    for (const auto& folder : (itemPath + ':' + searchPath).split(':')) {
        const auto path = folder + '/' + command;
        if (QDir::isAbsolutePath(folder) && isExecutable(path))
            return path;
    }
    return std::nullopt;
}

/// The same for a name as people write it, such as "Python", which many systems have as python3.
std::optional<QString> executableNamed(const QString& name, const QString& itemPath)
{
    const auto command = name.toLower();
    auto program = executable(name, itemPath);
    if (!program && !name.contains('/'))
        program = executable(command, itemPath);
    if (!program && command == "python")
        program = executable("python3", itemPath);
    return program;
}

/// Throws when the folder of the click has gone: a script that tidies up there would do so in
/// another one.
QString workingDirectory(const std::optional<QString>& targetedURL, const QStringList& selected)
{
    QStringList folders;
    if (targetedURL)
        folders.append(*targetedURL);
    if (!selected.isEmpty())
        folders.append(QFileInfo(selected.first()).path());
    if (folders.isEmpty())
        return QDir::homePath();
    const auto folder = std::ranges::find_if(folders, Files::isFolder);
    if (folder == folders.end())
        throw MenuActionError(MenuActionError::FolderNotFound, folders.first());
    return *folder;
}

/// Scripts that people find for their file manager read the selected files from these variables.
/// Without them they would do nothing and say that they have finished.
ShellEnvironment::Variables asFileManagersTell(
    const QString& script, const std::optional<QString>& folder, const QStringList& selected)
{
    const auto address = [](const QString& path) { return pathText(FileAddress::ofPath(path)); };
    QString paths;
    QString addresses;
    for (const auto& path : selected) {
        paths += path + '\n';
        addresses += address(path) + '\n';
    }
    ShellEnvironment::Variables variables;
    for (const QString fileManager : { "NAUTILUS", "NEMO", "CAJA" }) {
        variables[fileManager + "_SCRIPT_SELECTED_FILE_PATHS"] = paths;
        variables[fileManager + "_SCRIPT_SELECTED_URIS"] = addresses;
        variables[fileManager + "_SCRIPT_CURRENT_URI"] = folder ? address(*folder) : QString();
    }
    variables.removeIf([&](const auto& variable) {
        // The system refuses to start anything with a longer one.
        constexpr int mostBytes = 128'000;
        const bool isTooLong = textBytes(variable.value()).size() > mostBytes;
        if (isTooLong && script.contains(variable.key()))
            throw AppError("ScriptExecutor", 1,
                localized("选中的项目太多，变量「%@」放不下。请少选一些，或在脚本中改用 \"$@\"。",
                    variable.key()));
        return isTooLong;
    });
    return variables;
}

/// The shell text that starts the interpreter with the script. `exec` keeps the process number,
/// so the script itself is the child that others wait for and end.
QString wrapper(const QString& program, const QStringList& arguments, const QString& script,
    const QString& path, const ShellEnvironment::Variables& variables)
{
    QString exports;
    for (auto variable = variables.begin(); variable != variables.end(); ++variable)
        exports += "export " + variable.key() + '=' + shellWord(variable.value()) + '\n';
    QStringList command { "exec", shellWord(program) };
    for (const auto& argument : arguments)
        command.append(shellWord(argument));
    command.append({ shellWord(script), "\"$@\"" });
    return QStringLiteral("#!/bin/bash\n")
        + (path.isEmpty() ? "export PATH\n" : "export PATH=" + shellWord(path) + ":\"$PATH\"\n")
        + exports + command.join(' ') + '\n';
}

}

std::shared_ptr<ScriptRun> ScriptExecutor::runCustomScript(const ScriptInfo& info,
    const std::optional<QString>& targetedURL, const QStringList& selectedItemURLs,
    const ExecuteBlock& executeBlock, ScriptExecutionService::Completion completion)
{
    const auto [command, interpreterArguments] = interpreter(info);
    const ScriptEnvironment environment(info.environment);
    const auto program = executableNamed(command, environment.searchPath());
    if (!program) {
        completion(commandNotFound,
            localized("找不到解释器「%@」。请先安装它，或在「脚本」标签页中换一个。", command));
        return nullptr;
    }

    std::optional<ScriptFolder> folder;
    QString workingFolder;
    try {
        auto variables = asFileManagersTell(info.content, targetedURL, selectedItemURLs);
        variables.insert(environment.others());
        folder = ScriptFolder::make(info.content, [&](const QString& script) {
            return wrapper(
                *program, interpreterArguments, script, environment.searchPath(), variables);
        });
        workingFolder = workingDirectory(targetedURL, selectedItemURLs);
    } catch (const std::exception& error) {
        if (folder)
            folder->remove();
        Log::error("[ScriptExecutor] Failed to prepare script: ", error);
        completion(-1, errorText(error));
        return nullptr;
    }

    return executeBlock("/bin/sh", workingFolder,
        QStringList { folder->wrapper() } + selectedItemURLs, true,
        [folder = *folder, workingFolder, completion = std::move(completion)](
            qint64 status, const std::optional<QString>& output) {
            // What lies there may have to go to another disk.
            GlobalQueue::post([=] {
                const bool goesOn = folder.isInUse();
                if (goesOn)
                    completion(status, output);
                folder.waitForEnd();
                if (folder.bringAllOut(workingFolder, ScriptFolder::Helper::Asked))
                    folder.remove();
                if (!goesOn)
                    completion(status, output);
            });
        });
}

void ScriptExecutor::letOrphansFinish()
{
    // Before the processes: a click that has started the program may just begin a script.
    const auto folders = ScriptFolder::all();
    for (const auto process : ProcessFacts::all()) {
        if (std::ranges::none_of(ProcessFacts::commandLine(process), ScriptFolder::holds)
            || ProcessTree::includes(QCoreApplication::applicationPid(), process))
            continue;
        ChildOutput::takeOver(process);
        const auto orphan = std::make_shared<FileDescriptor>(ProcessHandle::open(process));
        if (!*orphan)
            continue;
        GlobalQueue::post([orphan, folders] {
            constexpr std::chrono::milliseconds forever(-1);
            ProcessHandle::hasEnded(*orphan, forever);
            ScriptFolder::bringOutOfEnded(folders);
        });
    }
    ScriptFolder::bringOutOfEnded(folders);
}

QString ScriptExecutor::interpreterName(const ScriptInfo& info)
{
    return interpreter(info).command;
}
