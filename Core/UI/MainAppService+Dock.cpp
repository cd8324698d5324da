/*
 * Passes a plugin's wishes for the dock tile on to DockTile, whose calls all run through the main
 * queue or directly on the main thread. Setting the badge does not wait for the result; reading
 * it, asking for attention and cancelling do, since they use MainQueue::sync.
 */
#include "Core/UI/MainAppService.h"

#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Desktop/Panel/DockTile.h"

void MainAppService::setDockBadge(const QString& text)
{
    Log::debug("[MainAppService] setDockBadge: ", text);
    // Holds its own copy of the text, because a posted call may run after this method has
    // returned.
    const auto set = [text] { DockTile::shared().setBadge(text); };
    // The main thread may be waiting for the end of a plugin that takes its badge away.
    if (MainQueue::isCurrent())
        set();
    else
        MainQueue::post(set);
}

std::optional<QString> MainAppService::getDockBadge()
{
    const auto badge = MainQueue::sync([] { return DockTile::shared().badge(); });
    return badge.isEmpty() ? std::nullopt : std::optional(badge);
}

qint64 MainAppService::bounceDock(const QString& type)
{
    Log::debug("[MainAppService] bounceDock: ", type);
    // "Critical" in any case asks for the stronger form; every other name is informational.
    const auto attention = type.toLower() == "critical" ? DockTile::Attention::Critical
                                                        : DockTile::Attention::Informational;
    return MainQueue::sync([&] { return DockTile::shared().requestAttention(attention); });
}

void MainAppService::cancelDockBounce(qint64 requestId)
{
    Log::debug("[MainAppService] cancelDockBounce: ", requestId);
    MainQueue::sync([&] { DockTile::shared().cancelRequest(requestId); });
}
