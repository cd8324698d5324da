#include "Core/IPC/LostClick.h"

#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Desktop/Dialogs/UserNotificationCenter.h"

void tellLostClick(const QString& reason)
{
    const UserNotification notification {
        .title = localized("所选的菜单项没有执行"),
        .body = reason,
    };
    UserNotificationCenter::shared().post(notification, [](const Outcome<void>& outcome) {
        if (!outcome)
            Log::error("[LostClick] ", outcome.error());
    });
}
