#include "Core/Actions/MenuActionExecutor.h"

#include "Core/Actions/ActionFolder.h"
#include "Core/Actions/AdministratorRule.h"
#include "Core/Actions/DisplayTitle.h"
#include "Core/Actions/FileTemplateManager.h"
#include "Core/Actions/HelperCall.h"
#include "Core/Actions/ItemsInTransfer.h"
#include "Core/Actions/MenuActionError.h"
#include "Core/Actions/PathClaim.h"
#include "Core/Actions/ResultFolder.h"
#include "Core/Actions/TransferProgress.h"
#include "Core/Data/MenuContext.h"
#include "Core/Data/MenuItem.h"
#include "Core/Logging/ActionLogger.h"
#include "Platform/Base/Files/DiskPlaces.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/FreeName.h"
#include "Platform/Base/Files/InsideFolder.h"
#include "Platform/Base/Files/Places.h"
#include "Platform/Base/Files/StandardFolders.h"
#include "Platform/Base/Files/TargetDisk.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/Background.h"
#include "Platform/Desktop/Programs/Workspace.h"

#include <cerrno>
#include <memory>
#include <QCoreApplication>
#include <QDir>
#include <QFileInfo>
#include <unistd.h>

namespace {

enum class Transfer { Copy, Move };

[[noreturn]] void missing(const char* parameter)
{
    throw MenuActionError(MenuActionError::MissingParameter, parameter);
}

QString templateFile(const MenuItem& item)
{
    const auto templates = FileTemplateManager::shared().getAllTemplates();
    const auto name = item.actionTarget.value_or(QString());
    // The editor shows the first template for an item that names none.
    if (name.isEmpty() && templates.isEmpty())
        missing("action_target");
    if (name.isEmpty())
        return templates.first();
    for (const auto& path : templates) {
        if (QFileInfo(path).fileName() == name)
            return path;
    }
    throw MenuActionError(
        MenuActionError::OperationFailed, localized("找不到文件模板「%@」。", name));
}

/// With its dot, or empty.
QString newFileExtension(const MenuItem& item, const QString& templatePath)
{
    // Chinese input methods write the dot so.
    auto extension = item.fileExtension.value_or(QString()).trimmed().replace(u'。', u'.');
    if (extension.contains('/')) {
        throw MenuActionError(
            MenuActionError::OperationFailed, localized("扩展名「%@」不能包含斜线。", extension));
    }
    // As people write it for other programs.
    if (extension.startsWith("*."))
        extension.remove(0, 1);
    if (extension.count('.') == extension.size())
        extension = QFileInfo(templatePath).suffix();
    if (extension.isEmpty())
        return extension;
    return extension.startsWith('.') ? extension : '.' + extension;
}

QString freeFilePath(const QString& folder, const QString& extension)
{
    QSet<QString> names;
    try {
        const auto list = Files::list(folder);
        names = QSet<QString>(list.begin(), list.end());
    } catch (const FileError&) {
        // A folder that can't be read: the exclusive creation settles the rest.
    }
    while (true) {
        const auto name = generateUniqueFileName(localized("未命名"), extension, names);
        const auto path = folder + '/' + name;
        // Some disks take names for the same that differ by case alone.
        if (names.contains(name) || !Files::isTaken(path))
            return path;
        names.insert(name);
    }
}

void createFromTemplate(const QString& templatePath, const QString& path)
{
    constexpr int ownerMayWrite = 0200;
    // Not those of a link, which everybody may run.
    const auto attributes = Files::attributes(QFileInfo(templatePath).canonicalFilePath());
    const int mode = attributes ? attributes->permissions & 0777 : 0644;
    Files::createFile(path, Files::contents(templatePath), mode | ownerMayWrite);
}

/// The folder that items are copied or moved to. It is never created: its disk may just not be
/// connected.
QString transferFolder(const MenuItem& item)
{
    const auto folder = QDir::cleanPath(expandingTilde(*item.targetPath));
    try {
        Files::requireFolder(folder);
    } catch (const FileError& error) {
        if (!isPermissionError(std::make_exception_ptr(error)))
            throw MenuActionError(MenuActionError::FolderNotFound, *item.targetPath);
    }
    if (DiskPlaces::isDiskMissing(folder))
        throw MenuActionError(MenuActionError::FolderNotFound, *item.targetPath);
    return folder;
}

/// Would the item end up inside itself? A link contains nothing.
bool contains(const QString& item, const QString& folder)
{
    const auto attributes = Files::attributes(item);
    const bool isLink = attributes && attributes->type == FileAttributes::Type::Link;
    return !isLink && isInside(folder, item);
}

bool isSameFolder(const QString& first, const QString& second)
{
    return isInside(first, second) && isInside(second, first);
}

/// Other copies that are still running get the names they have chosen.
std::unique_ptr<PathClaim> claimFreeName(const QString& wanted)
{
    while (true) {
        const auto others = PathClaim::all();
        auto claim = std::make_unique<PathClaim>(uniqueDestinationPath(wanted, others));
        // When all numbers are taken, the copy fails.
        if (claim->isGranted() || others.contains(claim->path()))
            return claim;
    }
}

void transferItem(const QString& source, const QString& destination, Transfer transfer,
    TransferProgress& progress)
{
    std::optional<PathClaim> original;
    if (transfer == Transfer::Move && !original.emplace(source).isGranted()) {
        throw MenuActionError(MenuActionError::OperationFailed,
            localized("「%@」已经在移动了。", QFileInfo(source).fileName()));
    }
    const auto step = [&](qint64 bytes) { return progress.add(bytes); };
    try {
        if (transfer == Transfer::Copy)
            Files::copy(source, destination, step);
        else
            Files::move(source, destination, step);
    } catch (const FileError& error) {
        // By the user, or by the end of the program.
        if (error.systemError == ECANCELED)
            throw MenuActionError(MenuActionError::Cancelled);
        throw;
    }
}

void transferItemsWithHelper(
    const QStringList& paths, const QString& folder, Transfer transfer, QStringList& created)
{
    const auto planned = plannedDestinations(paths, folder);
    if (transfer == Transfer::Copy)
        askHelper<&RootHelperProtocol::copyItemsAtPaths>(paths, folder, getuid(), getgid());
    else
        askHelper<&RootHelperProtocol::moveItemsAtPaths>(paths, folder, getuid(), getgid());
    for (const auto& path : planned) {
        if (Files::isTaken(path))
            created.append(path);
    }
}

void transferItems(const MenuItem& item, const MenuContext& context, Transfer transfer)
{
    const auto& sources = context.selectedItems;
    const auto folderName = item.targetPath->section('/', -1, -1, QString::SectionSkipEmpty);
    const auto message = transfer == Transfer::Copy ? localized("正在复制到「%@」…", folderName)
                                                    : localized("正在移动到「%@」…", folderName);
    // Before the first look at any folder: one on a network may never answer.
    std::optional<TransferProgress> progress(std::in_place, displayTitle(item), message, sources);
    std::optional<ItemsInTransfer> inTransfer(std::in_place, sources);
    if (transfer == Transfer::Move) {
        const Places places;
        for (const auto& source : sources)
            places.refuseMove(source);
    }
    const auto folder = transferFolder(item);
    const TargetDisk disk(folder);
    const auto requireDisk = [&] {
        if (!disk.isStillThere())
            throw MenuActionError(MenuActionError::FolderNotFound, *item.targetPath);
    };
    QStringList created;
    const auto isThereAlready = [&](const QString& source) {
        if (transfer == Transfer::Move && isSameFolder(QFileInfo(source).path(), folder)) {
            created.append(source);
            return true;
        }
        if (contains(source, folder)) {
            throw MenuActionError(MenuActionError::OperationFailed,
                localized("不能把「%@」放进它自己里面。", QFileInfo(source).fileName()));
        }
        return false;
    };
    const auto asUser = [&](const QString& source) {
        if (progress->isCancelled())
            throw MenuActionError(MenuActionError::Cancelled);
        requireDisk();
        if (isThereAlready(source))
            return;
        const auto destination = claimFreeName(folder + '/' + QFileInfo(source).fileName());
        transferItem(source, destination->path(), transfer, *progress);
        created.append(destination->path());
    };
    const auto asRoot = [&](const QStringList& paths) {
        // The question about the rights may have been open for long.
        requireDisk();
        // It can't call the helper off.
        progress.reset();
        const ProgressPanel panel(displayTitle(item), message, std::chrono::seconds(1), {},
            ProgressPanel::Cancelling::Impossible);
        inTransfer.emplace(paths);
        QStringList others;
        const auto checked = Outcome<void>::of([&] {
            forEachAsRoot(paths, [&](const QString& path) {
                if (!isThereAlready(path))
                    others.append(path);
            });
        });
        const auto transferred = Outcome<void>::of([&] {
            if (!others.isEmpty())
                transferItemsWithHelper(others, folder, transfer, created);
        });
        throwFailure(checked.error(), transferred.error());
    };
    try {
        performWithRights(item, sources, asUser, asRoot, [&] {
            progress.reset();
            inTransfer.reset();
        });
    } catch (const MenuActionError& error) {
        // Who only wants the window out of the way may not know that closing it ends the work.
        if (error.reason != MenuActionError::Cancelled || !progress || !progress->isCancelled())
            throw;
        throw MenuActionError(MenuActionError::Cancelled,
            localized("已停止，完成了 %d / %d 项。", created.size(), sources.size()));
    }

    Log::debug("[MenuActionExecutor] ", transfer == Transfer::Copy ? "Copied " : "Moved ",
        sources.size(), " items to ", folder);
    ActionLogger::shared().logSuccess(item.title, folder, sources);
    const bool isShown = context.isDirectoryShown && context.currentDirectory
        && isSameFolder(*context.currentDirectory, folder);
    if (!item.revealAfterAction)
        return;
    if (isShown)
        selectInClickedWindow(created, context);
    else
        showInFolder(item, created, folder);
}

void startTransfer(const MenuItem& item, const MenuContext& context, Transfer transfer,
    const ActionCompletion& completion)
{
    const auto checked = Outcome<void>::of([&] {
        if (item.targetPath.value_or(QString()).isEmpty())
            missing("target_path");
        if (context.selectedItems.isEmpty())
            missing("selected items");
    });
    if (!checked)
        return completion(checked);
    inBackground(
        qApp, [=] { transferItems(item, context, transfer); }, completion);
}

}

void MenuActionExecutor::executeNewFileAction(
    const MenuItem& item, const MenuContext& context, ActionCompletion completion)
{
    struct NewFile {
        QString folder;
        QString templatePath;
        QString extension;
    };
    const auto wanted = Outcome<NewFile>::of([&] {
        const auto folder = actionFolder(context);
        const auto templatePath = templateFile(item);
        return NewFile { folder, templatePath, newFileExtension(item, templatePath) };
    });
    if (!wanted)
        return completion(wanted.error());

    auto path = std::make_shared<QString>();
    const auto create = [item, path, file = wanted.value()] {
        *path = freeFilePath(file.folder, file.extension);
        performWithRights(
            item, { *path },
            [&](const QString& path) { createFromTemplate(file.templatePath, path); },
            [&](const QStringList&) {
                askHelper<&RootHelperProtocol::copyItemAtPath>(
                    file.templatePath, *path, true, getuid(), getgid());
            });
        Log::debug("[MenuActionExecutor] Created file: ", QFileInfo(*path).fileName());
        ActionLogger::shared().logSuccess(item.title, *path, {});
    };
    inBackground(qApp, create,
        [item, context, path, completion = std::move(completion)](const Outcome<void>& outcome) {
            if (outcome)
                selectInClickedWindow({ *path }, context);
            if (outcome && item.openAfterCreate)
                Workspace::shared().open(*path);
            completion(outcome);
        });
}

void MenuActionExecutor::executeCopyToAction(
    const MenuItem& item, const MenuContext& context, ActionCompletion completion)
{
    startTransfer(item, context, Transfer::Copy, completion);
}

void MenuActionExecutor::executeMoveToAction(
    const MenuItem& item, const MenuContext& context, ActionCompletion completion)
{
    startTransfer(item, context, Transfer::Move, completion);
}
