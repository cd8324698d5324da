#include "Core/Actions/ScriptFolder.h"

#include "Core/Actions/AdministratorRule.h"
#include "Core/Actions/HelperCall.h"
#include "Core/Data/AppPaths.h"
#include "Platform/Base/Files/ContainerFolder.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/FreeName.h"
#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Files/Trash.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Processes/ProcessFacts.h"
#include "Platform/Base/Processes/ProcessHandle.h"
#include "Platform/Base/Values/UniqueId.h"

#include <mutex>
#include <QDir>
#include <QFileInfo>

namespace {

const auto folderPrefix = QStringLiteral("/script-");
const auto scriptName = QStringLiteral("script");
/// A script may put files of its user beside itself, and "run" is a common name.
const auto wrapperName = QStringLiteral("script.wrapper");

/// Without the script nobody needs its pipes, sockets and locks, such as `$0.lock`.
bool isOfUse(const QString& path)
{
    static const QStringList namesOfNoUse { scriptName, wrapperName, scriptName + ".lock",
        scriptName + ".pid", "__pycache__" };
    const auto attributes = Files::attributes(path);
    return attributes && attributes->type != FileAttributes::Type::Other
        && !namesOfNoUse.contains(QFileInfo(path).fileName());
}

void bringOut(const QString& path, const QString& target, ScriptFolder::Helper helper)
{
    const auto choose = [&] {
        return uniqueDestinationPath(target + '/' + QFileInfo(path).fileName(), {}, path);
    };
    try {
        makeAtFreePath(choose, [&](const QString& free) { Files::move(path, free); });
    } catch (const std::exception& error) {
        const auto attributes = Files::attributes(path);
        const bool isOfRoot = attributes && attributes->owner == 0;
        if (helper == ScriptFolder::Helper::Asked && isOfRoot
            && isPermissionError(std::current_exception())) {
            askHelper<&RootHelperProtocol::moveItemsAtPaths>(
                QStringList(path), target, std::nullopt, std::nullopt);
            return;
        }
        Log::warning("[ScriptFolder] Moving ", path, " to the trash: ", error);
        Trash::take(path);
    }
}

}

ScriptFolder::ScriptFolder(QString path)
    : m_path(std::move(path))
{
}

ScriptFolder ScriptFolder::make(const QString& script, const WrapperOf& wrapperOf)
{
    try {
        return make(AppPaths::tmpDirectory(), script, wrapperOf);
    } catch (const FileError& error) {
        if (error.code() != FileError::WriteOutOfSpace)
            throw;
        // The script may be what makes room. This folder lies in memory.
        return make(sessionFolder(), script, wrapperOf);
    }
}

ScriptFolder ScriptFolder::make(
    const QString& parent, const QString& script, const WrapperOf& wrapperOf)
{
    const ScriptFolder folder(parent + folderPrefix + uniqueId());
    Files::makeFolder(folder.m_path, 0700);
    try {
        const auto path = folder.m_path + '/' + scriptName;
        Files::createFile(path, script.toUtf8(), 0600);
        Files::createFile(folder.wrapper(), textBytes(wrapperOf(path)), 0600);
        return folder;
    } catch (...) {
        folder.remove();
        throw;
    }
}

QList<ScriptFolder> ScriptFolder::all()
{
    const QDir parent(AppPaths::tmpDirectory());
    QList<ScriptFolder> folders;
    for (const auto& name : parent.entryList({ folderPrefix.sliced(1) + '*' }, QDir::Dirs))
        folders.append(ScriptFolder(parent.filePath(name)));
    return folders;
}

bool ScriptFolder::holds(const QString& path)
{
    return path.startsWith(AppPaths::tmpDirectory() + folderPrefix)
        || path.startsWith(sessionFolder() + folderPrefix);
}

QString ScriptFolder::wrapper() const { return m_path + '/' + wrapperName; }

std::optional<qint64> ScriptFolder::process() const
{
    const auto script = m_path + '/' + scriptName;
    for (const auto process : ProcessFacts::all()) {
        if (ProcessFacts::commandLine(process).contains(script))
            return process;
    }
    return std::nullopt;
}

bool ScriptFolder::isInUse() const { return process().has_value(); }

void ScriptFolder::waitForEnd() const
{
    // Such a part may also become another program, as a viewer that stays open.
    while (const auto running = process())
        ProcessHandle::hasEnded(ProcessHandle::open(*running), std::chrono::seconds(2));
}

bool ScriptFolder::bringAllOut(const QString& target, Helper helper) const
{
    bool isAllOut = true;
    const auto keep = [&](const QString& path, const std::exception& error) {
        Log::warning("[ScriptFolder] Keeping ", path, ": ", error);
        isAllOut = false;
    };
    try {
        for (const auto& name : Files::list(m_path)) {
            const auto path = m_path + '/' + name;
            try {
                if (isOfUse(path))
                    bringOut(path, target, helper);
            } catch (const std::exception& error) {
                keep(path, error);
            }
        }
    } catch (const std::exception& error) {
        keep(m_path, error);
    }
    return isAllOut;
}

void ScriptFolder::bringOutOfEnded(const QList<ScriptFolder>& folders)
{
    // The processes of a script often end at the same moment.
    static std::mutex mutex;
    std::scoped_lock lock(mutex);
    for (const auto& folder : folders) {
        if (Files::isFolder(folder.m_path) && !folder.isInUse())
            folder.bringAllOut(QDir::homePath(), Helper::LeftAlone);
    }
}

void ScriptFolder::remove() const
{
    try {
        Files::remove(m_path);
    } catch (const std::exception& error) {
        Log::warning("[ScriptFolder] Failed to remove ", m_path, ": ", error);
    }
}
