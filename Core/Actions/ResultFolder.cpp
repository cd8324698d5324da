#include "Core/Actions/ResultFolder.h"

#include "Core/Actions/DisplayTitle.h"
#include "Core/Data/MenuItem.h"
#include "Core/UI/NotificationReplies.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Queues/GlobalQueue.h"
#include "Platform/Base/Queues/MainQueue.h"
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

void post(UserNotification notification, std::function<void()> show)
{
    notification.clickTitle = localized("在 Finder 中显示");
    NotificationReplies::shared().showWithClick(std::move(notification), std::move(show));
}

}

bool tellsOfItsEnd(const MenuItem& item)
{
    return item.notifyType == NotifyType::notification
        || item.notifyType == NotifyType::resultDialog;
}

void showInFolder(const MenuItem& item, const QStringList& made, const QString& folder)
{
    const auto show = showing(made, folder);
    // The one that tells of the item's end leads there, too.
    const bool isTold = tellsOfItsEnd(item);
    MainQueue::post([title = displayTitle(item), isTold, folder, show] {
        if (UserRequest::isAwaited(UserRequest::Clock::duration::max()))
            show();
        else if (!isTold)
            post({ .title = title,
                     .body = localized("已经放进「%@」，点击可以显示。",
                         folder.section('/', -1, -1, QString::SectionSkipEmpty)) },
                show);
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
                showing({ path }, {}));
    });
}

void tellOfResult(const MenuItem& item, const QStringList& made, const QString& folder)
{
    if (!tellsOfItsEnd(item))
        return;
    MainQueue::post([title = displayTitle(item), show = showing(made, folder)] {
        post({ .title = title,
                 .body = localized("执行完成"),
                 .staysInList = !UserRequest::isRecent() },
            show);
    });
}
