#include "Core/Plugins/PluginAvailabilityChecker.h"

#include "Core/Data/MenuTree.h"
#include "Core/Data/StoredTexts.h"
#include "Core/Plugins/Plugin.h"
#include "Core/Plugins/PluginSignatureVerifier.h"
#include "Platform/Base/Localized.h"

std::optional<PluginAvailabilityChecker::Availability> PluginAvailabilityChecker::check(
    const std::optional<QString>& pluginId)
{
    const auto plugin = pluginId ? Plugin::installed(*pluginId) : std::nullopt;
    if (!plugin)
        return std::nullopt;
    return Availability { plugin->localizedName(), disabledReason(*plugin) };
}

std::optional<QString> PluginAvailabilityChecker::disabledReason(const Plugin& plugin)
{
    if (!plugin.enabled)
        return localized("插件已禁用，请先在插件管理中启用该插件");
    return mayRun(plugin) ? std::nullopt : std::optional(localized("插件签名验证失败，无法启用"));
}

bool PluginAvailabilityChecker::mayRun(const Plugin& plugin)
{
    auto& signatures = PluginSignatureVerifier::shared();
    return signatures.allowUnsignedPlugins()
        || signatures.verifyForLoading(plugin.installPath).isValid();
}

void PluginAvailabilityChecker::removeRefused(MenuTree& menu)
{
    QHash<QString, bool> refused;
    const auto isRefused = [&](const MenuItem& item) {
        if (item.actionType != ActionType::plugin || !item.pluginId)
            return false;
        const auto known = refused.constFind(*item.pluginId);
        if (known != refused.cend())
            return *known;
        const auto plugin = Plugin::installed(*item.pluginId);
        return *refused.insert(*item.pluginId, plugin && disabledReason(*plugin));
    };
    menu.topLevel.removeIf(isRefused);
    for (auto& items : menu.submenus)
        items.removeIf(isRefused);
}
