#include "Core/Actions/ActionFolder.h"

#include "Core/Actions/DisplayTitle.h"
#include "Core/Actions/MenuActionError.h"
#include "Core/Actions/ResultFolder.h"
#include "Core/Data/MenuContext.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Desktop/Programs/FileManagers.h"
#include "Platform/Desktop/Programs/Workspace.h"
#include "Platform/Desktop/Windows/UserRequest.h"

#include <QFileInfo>

namespace {

bool canSelectInOpenWindows()
{
    const auto host = FileManagers::hostBehind(FileManagers::ofThisDesktop());
    return !host || host->selectsInOpenWindows;
}

}

QString actionFolder(const MenuContext& context)
{
    if (context.currentDirectory)
        return *context.currentDirectory;
    if (context.selectedItems.isEmpty())
        throw MenuActionError(MenuActionError::MissingParameter, "current directory");
    return QFileInfo(context.selectedItems.first()).path();
}

QStringList chosenItems(const MenuContext& context)
{
    if (context.selectedItems.isEmpty() && context.currentDirectory)
        return { *context.currentDirectory };
    return context.selectedItems;
}

void waitForAnswer(const MenuItem& item, const MenuContext& context)
{
    waitForAnswer(item, [&] {
        Files::attributes(
            context.selectedItems.value(0, context.currentDirectory.value_or(QString())));
    });
}

void waitForAnswer(const MenuItem& item, const std::function<void()>& look)
{
    const auto panel = panelForBusyDisk(item, ProgressPanel::Cancelling::Offered);
    look();
    if (panel.isCancelled())
        throw MenuActionError(MenuActionError::Cancelled);
}

ProgressPanel panelForBusyDisk(const MenuItem& item, ProgressPanel::Cancelling cancelling)
{
    constexpr auto delay = std::chrono::seconds(1);
    return ProgressPanel(displayTitle(item), localized("正在等待磁盘响应…"), delay, {}, cancelling);
}

void selectInClickedWindow(const QStringList& made, const MenuContext& context)
{
    if (!context.isDirectoryShown || made.isEmpty())
        return;
    MainQueue::post([made] {
        // Whoever has gone on works with what is selected by now, or deletes it.
        const auto isAwaited
            = [] { return UserRequest::isAwaited(UserRequest::Clock::duration::max()); };
        if (isAwaited())
            Workspace::shared().selectWhereShown(made, isAwaited);
    });
}

void showNewItem(const MenuItem& item, const QString& path, const MenuContext& context)
{
    if (!context.isDirectoryShown)
        MainQueue::post([path] { Workspace::shared().reveal({ path }); });
    else if (canSelectInOpenWindows())
        selectInClickedWindow({ path }, context);
    else
        tellOfNewItem(item, path);
}
