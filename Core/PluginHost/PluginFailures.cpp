/*
 * Keeps the latest failure text by plugin id in one shared state, written on the main queue when
 * it differs.
 */
#include "Core/PluginHost/PluginFailures.h"

RxState<QHash<QString, QString>>& PluginFailures::shared()
{
    static RxState<QHash<QString, QString>> failures;
    return failures;
}

void PluginFailures::note(const QString& pluginId, const std::optional<QString>& explanation)
{
    MainQueue::post([=] {
        if (shared().entry(pluginId) != explanation)
            shared().setEntry(pluginId, explanation);
    });
}
