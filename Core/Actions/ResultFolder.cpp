#include "Core/Actions/ResultFolder.h"

#include "Core/Actions/DisplayTitle.h"
#include "Core/Actions/MenuActionError.h"
#include "Core/Data/MenuItem.h"
#include "Core/UI/NotificationReplies.h"
#include "Core/UI/ProgressPanel.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/StandardFolders.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Queues/GlobalQueue.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Desktop/Dialogs/Alert.h"
#include "Platform/Desktop/Dialogs/UserNotificationCenter.h"
#include "Platform/Desktop/Programs/Workspace.h"
#include "Platform/Desktop/Windows/UserRequest.h"

#include <QDir>

namespace {

std::function<void()> showing(const QStringList& made, const QString& folder)
{
    return [made, folder] {
        if (!made.isEmpty())
            return Workspace::shared().reveal(made);
        // It may lie on a share that has gone since.
        GlobalQueue::post([folder] { Workspace::shared().open(folder); });
    };
}

void post(UserNotification notification, const QStringList& made, const QString& folder)
{
    notification.clickTitle = localized("在 Finder 中显示");
    const auto place = made.isEmpty() ? folder : QFileInfo(made.first()).path();
    const auto click = [title = notification.title, place, show = showing(made, folder)] {
        // Its disk may have been taken off since, or may not answer.
        GlobalQueue::post([=] {
            const auto name = abbreviatingWithTilde(place);
            const ProgressPanel panel(
                title, localized("正在打开「%@」…", name), std::chrono::seconds(1));
            const bool isThere = Files::isFolder(place);
            if (panel.isCancelled())
                return;
            MainQueue::post([=] {
                if (isThere)
                    return show();
                const MenuActionError error(MenuActionError::FolderNotFound, name);
                Alert::tell(nullptr, title, error.text(), Alert::Style::Warning);
            });
        });
    };
    NotificationReplies::shared().showWithClick(std::move(notification), click);
}

}

bool tellsOfItsEnd(const MenuItem& item)
{
    return item.notifyType == NotifyType::notification
        || item.notifyType == NotifyType::resultDialog;
}

void showInFolder(const MenuItem& item, const QStringList& made, const QString& folder)
{
    // The one that tells of the item's end leads there, too.
    const bool isTold = tellsOfItsEnd(item);
    MainQueue::post([title = displayTitle(item), isTold, made, folder] {
        if (UserRequest::isAwaited(UserRequest::Clock::duration::max()))
            showing(made, folder)();
        else if (!isTold)
            post({ .title = title,
                     .body = localized("已经放进「%@」，点击可以显示。",
                         folder.section('/', -1, -1, QString::SectionSkipEmpty)) },
                made, folder);
    });
}

void tellOfNewItem(const MenuItem& item, const QString& path)
{
    // Hidden ones have a notification of their own.
    const QFileInfo made(path);
    if (tellsOfItsEnd(item) || made.isHidden())
        return;
    GlobalQueue::post([title = displayTitle(item), path, made] {
        constexpr int mostInSight = 20;
        if (made.dir().count() > mostInSight)
            post({ .title = title,
                     .body = localized("已创建「%@」，点击可以显示。", made.fileName()),
                     .staysInList = false },
                { path }, made.path());
    });
}

void tellOfResult(const MenuItem& item, const QStringList& made, const QString& folder)
{
    if (!tellsOfItsEnd(item))
        return;
    MainQueue::post([title = displayTitle(item), made, folder] {
        post({ .title = title,
                 .body = localized("执行完成"),
                 .staysInList = !UserRequest::isRecent() },
            made, folder);
    });
}
