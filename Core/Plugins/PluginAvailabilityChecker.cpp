#include "Core/Plugins/PluginAvailabilityChecker.h"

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
    auto& signatures = PluginSignatureVerifier::shared();
    if (signatures.verifyForLoading(plugin.installPath).isValid()
        || signatures.allowUnsignedPlugins())
        return std::nullopt;
    return localized("插件签名验证失败，无法启用");
}
