/*
 * Opens folders, files and services in other programs. An open-with item runs in the background:
 * it goes either to executeServiceAction, which starts a program in a folder, or to openSelection,
 * which hands over the selected files. Both return once the program was started and throw
 * otherwise, so the success log after them is reached only when nothing failed. Terminals are the
 * exception among applications: they get a folder instead of the files, and serviceFolder works it
 * out for both ways.
 */
#include "Core/Actions/MenuActionExecutor.h"

#include "Core/Actions/ActionFolder.h"
#include "Core/Actions/DisplayTitle.h"
#include "Core/Actions/MenuActionError.h"
#include "Core/Actions/TargetFolder.h"
#include "Core/Data/MenuContext.h"
#include "Core/Data/MenuItem.h"
#include "Core/Data/OpenWithAppLocator.h"
#include "Core/Logging/ActionLogger.h"
#include "Core/UI/ProgressPanel.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Files/StandardFolders.h"
#include "Platform/Base/Files/TypedPath.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/Background.h"
#include "Platform/Desktop/Programs/Workspace.h"

#include <cerrno>
#include <QCoreApplication>
#include <QFileInfo>
#include <unistd.h>

namespace {

/// False when it didn't start for all of them, such as for more than a command line holds.
bool openApplication(const QStringList& paths, const QString& application, bool eachSeparately,
    const ProgressPanel& panel)
{
    // One call takes the whole list unless there are at least two paths and the item or the
    // application wants a start for each. Only the loop below can be stopped halfway.
    if (paths.size() < 2 || !(eachSeparately || OpenWithAppLocator::startsForEachFile(application)))
        return Workspace::shared().openWith(paths, application);
    bool haveAllStarted = true;
    for (qsizetype index = 0; index < paths.size(); ++index) {
        // The index equals the number of files already handed over: a cancel seen before the third
        // of five reports 2 / 5. What was opened until then stays open.
        if (panel.isCancelled()) {
            throw MenuActionError(MenuActionError::Cancelled,
                localized("已停止，完成了 %d / %d 项。", index, paths.size()));
        }
        // The call stands left of &&, so a failure doesn't keep the later files from being opened.
        // If the second of three fails, all three are still tried and the result is false.
        haveAllStarted
            = Workspace::shared().openWith({ paths[index] }, application) && haveAllStarted;
    }
    return haveAllStarted;
}

/// As with an AppImage that was only downloaded.
bool mayNotRun(const QString& program)
{
    // A bare command name isn't absolute and gives false, as does a desktop file, which needs no
    // execute permission here. An absolute path to an ordinary file without that permission gives
    // true.
    const QFileInfo file(program);
    return file.isAbsolute() && file.isFile() && !file.isExecutable()
        && !program.endsWith(".desktop");
}

/// The first selected folder, else the one around the selection.
QString chosenFolder(const MenuContext& context)
{
    // For an empty list value(0) yields an empty string instead of failing. With nothing selected,
    // only executeServiceAction leads here, and it has already made sure that currentDirectory is
    // set.
    const auto item = context.selectedItems.value(0);
    if (item.isEmpty()) {
        Log::debug("[MenuActionExecutor] Opening current directory in terminal");
        return *context.currentDirectory;
    }
    const QFileInfo names(item);
    if (Files::isFolder(item)) {
        Log::debug("[MenuActionExecutor] Opening directory in terminal: ", names.fileName());
        return item;
    }
    // Fails when its disk does: nobody wants the folder around that.
    if (Files::isMissing(item) && context.currentDirectory)
        return *context.currentDirectory;
    // Reached by a file, or by a missing item when there is no current directory. The parent comes
    // from the path's text: "/home/a/x.txt" gives "/home/a".
    Log::debug("[MenuActionExecutor] Opening parent directory in terminal");
    return names.path();
}

/// The folder that a terminal opens in.
QString serviceFolder(const MenuContext& context)
{
    const auto folder = chosenFolder(context);
    if (!Files::isFolder(folder))
        throw MenuActionError(MenuActionError::FolderNotFound, folder);
    // For a folder, X_OK asks for the right to enter it, which a program needs to have it as
    // working directory. Being able to list its names isn't enough.
    if (::access(pathBytes(folder).constData(), X_OK) != 0)
        throw FileError::fromSystem(FileError::Access::Reading, errno, folder);
    return folder;
}

// Expects a non-empty actionTarget, which executeOpenWithAction has checked, and a type other than
// service.
void openSelection(const MenuItem& item, const MenuContext& context, const QString& openType)
{
    const auto& paths = context.selectedItems;
    const auto& target = *item.actionTarget;
    if (paths.isEmpty())
        throw MenuActionError(MenuActionError::MissingParameter, "selected items");

    const bool isByIdentifier = openType == OpenType::bundleId;
    const bool isByPath = openType == OpenType::appPath;
    const auto kind = isByIdentifier ? " files with bundle: " : " files with app: ";
    const auto name = isByPath ? QFileInfo(target).fileName() : target;
    Log::debug("[MenuActionExecutor] Opening ", paths.size(), kind, name);

    const auto title = OpenWithAppLocator::displayName(openType, target);
    constexpr auto delay = std::chrono::seconds(1);
    // The panel exists before the application is looked up and the first file is touched, so a
    // cancel during these waits is noticed. The delay of a second spares quick starts a flashing
    // panel.
    const ProgressPanel panel(displayTitle(item), localized("正在打开「%@」…", title), delay);
    const auto application = OpenWithAppLocator::applicationURL(openType, target);
    // The application begins in their folder, and would wait there where nobody can call it off.
    Files::attributes(paths.first());
    if (panel.isCancelled())
        throw MenuActionError(MenuActionError::Cancelled);
    // Tested before the general "not found" below, so that a program that is there but lacks the
    // execute permission gets a message that tells what to change.
    if (!application && mayNotRun(typedPath(target.trimmed()))) {
        throw MenuActionError(MenuActionError::OperationFailed,
            localized("「%@」还不能作为程序运行。请先在它的文件属性中允许执行。", title));
    }
    if (!application)
        throw MenuActionError(MenuActionError::ApplicationNotFound, title);
    // With /a/b.txt selected, a terminal starts in /a, while another application receives the path
    // itself.
    const bool hasStarted = OpenWithAppLocator::isTerminal(*application)
        ? Workspace::shared().launchInFolder(*application, serviceFolder(context))
        : openApplication(paths, *application, item.openEachSeparately, panel);
    if (!hasStarted)
        throw MenuActionError(MenuActionError::OperationFailed, localized("无法打开「%@」", title));
    if (isByPath)
        Log::debug("[MenuActionExecutor] Opened ", paths.size(), " files");
    else
        Log::debug("[MenuActionExecutor] Opened ", paths.size(), kind, name);
}

}

void MenuActionExecutor::executeOpenFolderAction(
    const MenuItem& item, const MenuContext&, ActionCompletion completion)
{
    // The callback keeps its own copies of the item and the completion. It reads targetPath only
    // after success, and the log gets the path with its tilde expanded.
    openTargetFolder(
        item, [item, completion = std::move(completion)](const Outcome<void>& outcome) {
            if (outcome) {
                const auto path = expandingTilde(*item.targetPath);
                Log::debug("[MenuActionExecutor] Opened folder: ", QFileInfo(path).fileName());
                ActionLogger::shared().logSuccess(item.title, path, {});
            }
            completion(outcome);
        });
}

void MenuActionExecutor::executeOpenWithAction(
    const MenuItem& item, const MenuContext& context, ActionCompletion completion)
{
    // The application or the files may lie on a share that is gone.
    const auto open = [item, context, this] {
        // A missing and an empty target are refused alike, which lets this lambda, openSelection
        // and executeServiceAction dereference actionTarget without asking again.
        if (item.actionTarget.value_or(QString()).isEmpty())
            throw MenuActionError(MenuActionError::MissingParameter, "action_target");
        const auto& target = *item.actionTarget;
        auto openType = item.openType.value_or("nil");
        Log::debug(
            "[MenuActionExecutor] Executing open_with: target=", target, ", openType=", openType);

        if (openType == OpenType::service) {
            executeServiceAction(item, context);
        } else {
            // A missing type arrives here as "nil" and is compared like any other text. What
            // matches none of the three is taken for an application's name, with a warning in the
            // log.
            if (openType != OpenType::appName && openType != OpenType::bundleId
                && openType != OpenType::appPath) {
                Log::warning(
                    "[MenuActionExecutor] Unknown openType: ", openType, ", fallback to app_name");
                openType = OpenType::appName;
            }
            openSelection(item, context, openType);
        }
        ActionLogger::shared().logSuccess(item.title, target, context.selectedItems);
    };
    inBackground(qApp, open, std::move(completion));
}

void MenuActionExecutor::executeServiceAction(const MenuItem& item, const MenuContext& context)
{
    if (!context.currentDirectory)
        throw MenuActionError(MenuActionError::MissingParameter, "current directory");

    const auto& service = *item.actionTarget;
    const auto application = OpenWithAppLocator::applicationURL(OpenType::service, service);
    // A missing terminal is reported as ApplicationNotFound, for which finishExecution has a
    // dialog of its own. Other services without an application go on and end in the general
    // failure below.
    if (!application && OpenWithAppLocator::isTerminalService(service)) {
        throw MenuActionError(MenuActionError::ApplicationNotFound,
            OpenWithAppLocator::displayName(OpenType::service, service));
    }
    const auto panel = panelForBusyDisk(item, ProgressPanel::Cancelling::Offered);
    // The error of the folder is held back in the outcome, so that a cancel during the wait is
    // reported as a cancel and not as a missing folder.
    const auto folder = Outcome<QString>::of([&] { return serviceFolder(context); });
    if (panel.isCancelled())
        throw MenuActionError(MenuActionError::Cancelled);
    if (!application || !Workspace::shared().launchInFolder(*application, folder.value())) {
        throw MenuActionError(
            MenuActionError::OperationFailed, localized("无法执行系统服务「%@」", service));
    }
    Log::debug("[MenuActionExecutor] Executed service: ", service);
}
