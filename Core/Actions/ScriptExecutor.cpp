#include "Core/Actions/ScriptExecutor.h"

#include "Core/Actions/AdministratorRule.h"
#include "Core/Actions/HelperCall.h"
#include "Core/Actions/MenuActionError.h"
#include "Core/Data/AppPaths.h"
#include "Core/Data/ScriptEnvironment.h"
#include "Core/Data/ShellEnvironment.h"
#include "Platform/Base/Files/ContainerFolder.h"
#include "Platform/Base/Files/FileAddress.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/FreeName.h"
#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Files/StandardFolders.h"
#include "Platform/Base/Files/Trash.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Processes/ChildOutput.h"
#include "Platform/Base/Processes/ProcessFacts.h"
#include "Platform/Base/Processes/ProcessHandle.h"
#include "Platform/Base/Processes/ProcessTree.h"
#include "Platform/Base/Processes/ShellWord.h"
#include "Platform/Base/Queues/GlobalQueue.h"
#include "Platform/Base/Values/UniqueId.h"

#include <algorithm>
#include <mutex>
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

void removeFolder(const QString& folder)
{
    try {
        Files::remove(folder);
    } catch (const std::exception& error) {
        Log::warning("[ScriptExecutor] Failed to remove ", folder, ": ", error);
    }
}

const auto scriptName = QStringLiteral("script");
/// A script may put files of its user beside itself, and "run" is a common name.
const auto wrapperName = QStringLiteral("script.wrapper");

/// Of a script that has just run as root the helper can move what only root may.
enum class Helper { Asked, LeftAlone };

/// Many scripts begin with `cd "$(dirname "$0")"`. What they put there belongs to the user.
void bringOut(const QString& path, const QString& folder, Helper helper)
{
    const auto choose = [&] {
        return uniqueDestinationPath(folder + '/' + QFileInfo(path).fileName(), {}, path);
    };
    try {
        makeAtFreePath(choose, [&](const QString& free) { Files::move(path, free); });
    } catch (const std::exception& error) {
        const auto attributes = Files::attributes(path);
        const bool isOfRoot = attributes && attributes->owner == 0;
        if (helper == Helper::Asked && isOfRoot && isPermissionError(std::current_exception())) {
            askHelper<&RootHelperProtocol::moveItemsAtPaths>(
                QStringList(path), folder, std::nullopt, std::nullopt);
            return;
        }
        Log::warning("[ScriptExecutor] Moving ", path, " to the trash: ", error);
        Trash::take(path);
    }
}

/// Without the script nobody needs its pipes, sockets and locks, such as `$0.lock`.
bool isOfUse(const QString& path)
{
    static const QStringList namesOfNoUse { scriptName, wrapperName, scriptName + ".lock",
        scriptName + ".pid", "__pycache__" };
    const auto attributes = Files::attributes(path);
    return attributes && attributes->type != FileAttributes::Type::Other
        && !namesOfNoUse.contains(QFileInfo(path).fileName());
}

/// Answers whether nothing of use is left.
bool bringAllOut(const QString& scriptFolder, const QString& folder, Helper helper)
{
    bool isAllOut = true;
    const auto keep = [&](const QString& path, const std::exception& error) {
        Log::warning("[ScriptExecutor] Keeping ", path, ": ", error);
        isAllOut = false;
    };
    try {
        for (const auto& name : Files::list(scriptFolder)) {
            const auto path = scriptFolder + '/' + name;
            try {
                if (isOfUse(path))
                    bringOut(path, folder, helper);
            } catch (const std::exception& error) {
                keep(path, error);
            }
        }
    } catch (const std::exception& error) {
        keep(scriptFolder, error);
    }
    return isAllOut;
}

/// The shell text that starts the script at this path.
using WrapperOf = std::function<QString(const QString& script)>;

const auto folderPrefix = QStringLiteral("/script-");

/// Answers the new folder, which holds the script and its wrapper.
QString writeFiles(const QString& parent, const QString& script, const WrapperOf& wrapperOf)
{
    const auto folder = parent + folderPrefix + uniqueId();
    Files::makeFolder(folder, 0700);
    try {
        const auto path = folder + '/' + scriptName;
        Files::createFile(path, script.toUtf8(), 0600);
        Files::createFile(folder + '/' + wrapperName, textBytes(wrapperOf(path)), 0600);
        return folder;
    } catch (...) {
        removeFolder(folder);
        throw;
    }
}

/// The same, where no other user may plant or read anything: root may run these files.
QString writeFiles(const QString& script, const WrapperOf& wrapperOf)
{
    try {
        return writeFiles(AppPaths::tmpDirectory(), script, wrapperOf);
    } catch (const FileError& error) {
        if (error.code() != FileError::WriteOutOfSpace)
            throw;
        // The script may be what makes room. This folder lies in memory.
        return writeFiles(sessionFolder(), script, wrapperOf);
    }
}

/// Does the path lead to a file that was written here?
bool isScriptFile(const QString& path)
{
    return path.startsWith(AppPaths::tmpDirectory() + folderPrefix)
        || path.startsWith(sessionFolder() + folderPrefix);
}

/// A process that still runs the script in this folder, such as what it has left by `(…) &`.
std::optional<qint64> processOf(const QString& scriptFolder)
{
    const auto script = scriptFolder + '/' + scriptName;
    for (const auto process : ProcessFacts::all()) {
        if (ProcessFacts::commandLine(process).contains(script))
            return process;
    }
    return std::nullopt;
}

void waitForEnd(const QString& scriptFolder)
{
    // Such a part may also become another program, as a viewer that stays open.
    while (const auto process = processOf(scriptFolder))
        ProcessHandle::hasEnded(ProcessHandle::open(*process), std::chrono::seconds(2));
}

/// Whoever quit before the end of a script was told that it goes on.
void bringOutOfEnded(const QStringList& scriptFolders)
{
    // The processes of a script often end at the same moment.
    static std::mutex mutex;
    std::scoped_lock lock(mutex);
    for (const auto& folder : scriptFolders) {
        if (Files::isFolder(folder) && !processOf(folder))
            bringAllOut(folder, QDir::homePath(), Helper::LeftAlone);
    }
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

    QString folder;
    QString workingFolder;
    try {
        auto variables = asFileManagersTell(info.content, targetedURL, selectedItemURLs);
        variables.insert(environment.others());
        folder = writeFiles(info.content, [&](const QString& script) {
            return wrapper(
                *program, interpreterArguments, script, environment.searchPath(), variables);
        });
        workingFolder = workingDirectory(targetedURL, selectedItemURLs);
    } catch (const std::exception& error) {
        if (!folder.isEmpty())
            removeFolder(folder);
        Log::error("[ScriptExecutor] Failed to prepare script: ", error);
        completion(-1, errorText(error));
        return nullptr;
    }

    return executeBlock("/bin/sh", workingFolder,
        QStringList { folder + '/' + wrapperName } + selectedItemURLs, true,
        [folder, workingFolder, completion = std::move(completion)](
            qint64 status, const std::optional<QString>& output) {
            // What lies there may have to go to another disk.
            GlobalQueue::post([=] {
                const bool goesOn = processOf(folder).has_value();
                if (goesOn)
                    completion(status, output);
                waitForEnd(folder);
                if (bringAllOut(folder, workingFolder, Helper::Asked))
                    removeFolder(folder);
                if (!goesOn)
                    completion(status, output);
            });
        });
}

void ScriptExecutor::letOrphansFinish()
{
    // Before the processes: a click that has started the program may just begin a script.
    const QDir parent(AppPaths::tmpDirectory());
    auto folders = parent.entryList({ folderPrefix.sliced(1) + '*' }, QDir::Dirs);
    for (auto& folder : folders)
        folder = parent.filePath(folder);
    for (const auto process : ProcessFacts::all()) {
        if (std::ranges::none_of(ProcessFacts::commandLine(process), isScriptFile)
            || ProcessTree::includes(QCoreApplication::applicationPid(), process))
            continue;
        ChildOutput::takeOver(process);
        const auto orphan = std::make_shared<FileDescriptor>(ProcessHandle::open(process));
        if (!*orphan)
            continue;
        GlobalQueue::post([orphan, folders] {
            constexpr std::chrono::milliseconds forever(-1);
            ProcessHandle::hasEnded(*orphan, forever);
            bringOutOfEnded(folders);
        });
    }
    bringOutOfEnded(folders);
}

QString ScriptExecutor::interpreterName(const ScriptInfo& info)
{
    return interpreter(info).command;
}
