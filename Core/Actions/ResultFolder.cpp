#include "Core/Actions/ResultFolder.h"

#include "Core/Actions/DisplayTitle.h"
#include "Core/Data/MenuItem.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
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

void offer(const QString& title, const QString& folder, const Show& show)
{
    static const auto clicks = UserNotificationCenter::shared().observeClicks(
        [](const QString& identifier, const QString&) {
            if (const auto chosen = offers().take(identifier))
                chosen();
        });
    const auto identifier = "result-" + uniqueId();
    offers().insert(identifier, show);
    const UserNotification notification {
        .identifier = identifier,
        .title = title,
        .body = localized("已经放进「%@」，点按可以显示。",
            folder.section('/', -1, -1, QString::SectionSkipEmpty)),
        .clickTitle = localized("在 Finder 中显示"),
    };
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
            Workspace::shared().open(folder);
        else
            Workspace::shared().reveal(made);
    };
    MainQueue::post([title = displayTitle(item), folder, show] {
        if (UserRequest::isAwaited(UserRequest::Clock::duration::max()))
            show();
        else
            offer(title, folder, show);
    });
}
