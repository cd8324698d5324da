#include "Core/UI/MainAppService.h"

#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Desktop/Dialogs/UserNotificationCenter.h"

MainAppService& MainAppService::shared()
{
    // Never destroyed: plugins may still wait for an answer while the process exits.
    static auto* service = new MainAppService;
    return *service;
}

MainAppService::MainAppService()
{
    const auto observeClicks = [this] {
        UserNotificationCenter::shared().observeClicks(
            [this](const QString& identifier, const QString& buttonId) {
                notificationClicked(identifier, buttonId);
            });
    };
    // Another thread must not wait here: the main thread may be asking for this object too.
    if (MainQueue::isCurrent())
        observeClicks();
    else
        MainQueue::post(observeClicks);
    Log::info("[MainAppService] Initialized");
}
