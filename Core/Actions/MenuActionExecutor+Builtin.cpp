#include "Core/Actions/MenuActionExecutor.h"

#include "Core/Actions/ActionFolder.h"
#include "Core/Actions/AdministratorRule.h"
#include "Core/Actions/MenuActionError.h"
#include "Core/Data/MenuContext.h"
#include "Core/Data/MenuItem.h"
#include "Core/Logging/ActionLogger.h"
#include "Platform/Base/Bundle.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/FreeName.h"
#include "Platform/Base/Files/HiddenFlag.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Desktop/Pasteboard.h"
#include "Platform/Desktop/Workspace.h"
#include "TevoltaHelper/Protocol/RootHelperProtocol.h"

#include <cerrno>
#include <QBuffer>
#include <unistd.h>

namespace {

void requireSelection(const MenuContext& context)
{
    if (context.selectedItems.isEmpty())
        throw MenuActionError(MenuActionError::MissingParameter, "selected items");
}

/// The selected items, or the folder shown when there are none.
QStringList selectedOrCurrent(const MenuContext& context)
{
    if (context.selectedItems.isEmpty() && context.currentDirectory)
        return { *context.currentDirectory };
    requireSelection(context);
    return context.selectedItems;
}

void copyPaths(const MenuContext& context)
{
    Pasteboard::shared().setText(selectedOrCurrent(context).join('\n'));
}

void copyFileNames(const MenuContext& context)
{
    QStringList names;
    for (const auto& path : selectedOrCurrent(context))
        names.append(path.section('/', -1, -1, QString::SectionSkipEmpty));
    Pasteboard::shared().setText(names.join('\n'));
}

void cutFiles(const MenuContext& context)
{
    requireSelection(context);
    Pasteboard::shared().setCutFiles(context.selectedItems);
}

QString makeNewFolder(const MenuItem& item, const MenuContext& context)
{
    const auto folder = actionFolder(context);
    const auto path = uniqueDestinationPath(folder + '/' + localized("未命名文件夹"));
    performWithRights(
        item, { path }, [](const QString& path) { Files::makeSingleFolder(path); },
        [&](const QStringList&) {
            MenuActionExecutor::shared().runHelperOperationSync(
                [&](RootHelperProtocol& helper, const ActionCompletion& finish) {
                    helper.createDirectoryAtPath(path, true, getuid(), getgid(), finish);
                });
        });
    MainQueue::post([path] { Workspace::shared().reveal({ path }); });
    return path;
}

QString pasteImage(const MenuContext& context)
{
    const auto folder = actionFolder(context);
    const auto image = Pasteboard::shared().image();
    if (!image)
        throw MenuActionError(MenuActionError::OperationFailed, localized("剪贴板里没有图片。"));

    QByteArray png;
    QBuffer buffer(&png);
    buffer.open(QIODevice::WriteOnly);
    image->save(&buffer, "PNG");
    const auto path = uniqueDestinationPath(folder + '/' + localized("粘贴的图片") + ".png");
    Files::createFile(path, png);
    return path;
}

void removeAsRoot(const QString& path)
{
    MenuActionExecutor::shared().runHelperOperationSync(
        [&](RootHelperProtocol& helper, const ActionCompletion& finish) {
            helper.removeItemAtPath(path, finish);
        });
}

void deletePermanently(const MenuItem& item, const MenuContext& context)
{
    requireSelection(context);
    // What has gone meanwhile is as good as deleted.
    const auto unlessGone = [](void (*remove)(const QString&)) {
        return [remove](const QString& path) {
            try {
                remove(path);
            } catch (const FileError& error) {
                if (error.systemError != ENOENT)
                    throw;
            }
        };
    };
    performWithRights(item, context.selectedItems, unlessGone(Files::remove),
        [&](const QStringList& paths) { forEachAsRoot(paths, unlessGone(removeAsRoot)); });
}

/// Hides or shows the item as root, by the small program that lies beside the helper.
void toggleHiddenAsRoot(const QString& path)
{
    const auto program = Bundle::main().helperPrograms() + "/chflags";
    const auto flag = isHiddenItem(path) ? QStringLiteral("nohidden") : QStringLiteral("hidden");
    MenuActionExecutor::shared().runHelperOperationSync([&](RootHelperProtocol& helper,
                                                            const ActionCompletion& finish) {
        const auto reply = [finish](qint64 status, const std::optional<QString>&,
                               const std::optional<QString>& errors) {
            if (status == 0)
                return finish({});
            const auto text = errors.value_or("chflags exit " + QString::number(status));
            finish(Outcome<void>::failure(MenuActionError(MenuActionError::OperationFailed, text)));
        };
        helper.launchAtPath(
            program, std::nullopt, QStringList { flag, path }, std::nullopt, true, reply);
    });
}

void toggleHidden(const MenuItem& item, const MenuContext& context)
{
    requireSelection(context);
    performWithRights(
        item, context.selectedItems,
        [](const QString& path) { setHiddenItem(path, !isHiddenItem(path)); },
        [](const QStringList& paths) { forEachAsRoot(paths, toggleHiddenAsRoot); });
}

}

void MenuActionExecutor::executeBuiltinAction(const MenuItem& item, const MenuContext& context)
{
    const auto operation = item.actionTarget.value_or(QString());
    auto& log = ActionLogger::shared();
    if (operation == BuiltinOperation::newFolder)
        return log.logSuccess(item.title, makeNewFolder(item, context), {});
    if (operation == BuiltinOperation::pasteImageAsPng)
        return log.logSuccess(item.title, pasteImage(context), {});

    if (operation == BuiltinOperation::copyPath)
        copyPaths(context);
    else if (operation == BuiltinOperation::copyFilename)
        copyFileNames(context);
    else if (operation == BuiltinOperation::cutFile)
        cutFiles(context);
    else if (operation == BuiltinOperation::deletePermanently)
        deletePermanently(item, context);
    else if (operation == BuiltinOperation::toggleHidden)
        toggleHidden(item, context);
    else
        throw MenuActionError(MenuActionError::MissingParameter, "action_target");
    log.logSuccess(item.title, operation, context.selectedItems);
}
