#include "Core/Actions/ResultFolder.h"

#include "Core/Actions/DisplayTitle.h"
#include "Core/Data/MenuItem.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/GlobalQueue.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Base/Values/UniqueId.h"
#include "Platform/Desktop/Dialogs/UserNotificationCenter.h"
#include "Platform/Desktop/Programs/Workspace.h"
#include "Platform/Desktop/Windows/UserRequest.h"

#include <QHash>

namespace {

using Show = std::function<void()>;

/// By the identifiers of their notifications. Main thread only.
QHash<QString, Show>& offers()
{
    static auto* offers = new QHash<QString, Show>;
    return *offers;
}

/// It may lie on a share that has gone since.
void openInBackground(const QString& folder)
{
    GlobalQueue::post([folder] { Workspace::shared().open(folder); });
}

void post(UserNotification notification, const Show& show)
{
    static const auto clicks = UserNotificationCenter::shared().observeClicks(
        [](const QString& identifier, const QString&) {
            if (const auto chosen = offers().take(identifier))
                chosen();
        });
    notification.identifier = "result-" + uniqueId();
    notification.clickTitle = localized("在 Finder 中显示");
    offers().insert(notification.identifier, show);
    UserNotificationCenter::shared().post(notification, [](const Outcome<void>& outcome) {
        if (!outcome)
            Log::warning("[MenuActionExecutor] ", outcome.error());
    });
}

}

void showInFolder(const MenuItem& item, const QStringList& made, const QString& folder)
{
    const Show show = [made, folder] {
        if (made.isEmpty())
            openInBackground(folder);
        else
            Workspace::shared().reveal(made);
    };
    MainQueue::post([title = displayTitle(item), folder, show] {
        if (UserRequest::isAwaited(UserRequest::Clock::duration::max()))
            show();
        else
            post({ .title = title,
                     .body = localized("已经放进「%@」，点按可以显示。",
                         folder.section('/', -1, -1, QString::SectionSkipEmpty)) },
                show);
    });
}

void postWithFolder(const UserNotification& notification, const QString& folder)
{
    post(notification, [folder] { openInBackground(folder); });
}
