#include "Core/PluginHost/PluginStoreService.h"

#include "Core/Plugins/Plugin.h"
#include "Platform/Base/Localized.h"

PluginStoreService& PluginStoreService::shared()
{
    static auto* store = new PluginStoreService;
    return *store;
}

void PluginStoreService::checkUpdates(
    const QList<Plugin>& /*installedPlugins*/, const UpdatesCompletion& completion)
{
    completion(Outcome<QList<PluginUpdateInfo>>::failure(
        AppError("PluginStoreService", 1, localized("无法连接插件商店。"))));
}
