#include "Core/PluginHost/LuaPluginManager.h"
#include "Core/PluginHost/PluginEnvironment.h"
#include "Core/PluginHost/PluginLoadError.h"
#include "Core/Plugins/PluginConsentManager.h"
#include "Core/Plugins/PluginConsentQuestion.h"
#include "Core/Plugins/PluginPermissionRegistry.h"
#include "Platform/Base/Log.h"

Value LuaPluginManager::executePlugin(const QString& pluginId, const QString& menuId,
    const std::optional<QString>& targetedURL, const QStringList& selectedURLs,
    const QString& privilege)
{
    const auto load = Outcome<void>::of([&] { loadWhenMissing(pluginId); });
    const auto loadedEnvironment = [&] {
        // The news of an installation load the plugin anew, also when a click was quicker.
        if (const auto loaded = settledEnvironment(pluginId))
            return loaded;
        load.value();
        throw PluginLoadError(pluginId, PluginLoadError::Changed);
    };
    const auto refused = preflightConsent(*loadedEnvironment());
    // The plugin may have been reloaded or removed while the user was thinking.
    const auto loaded = loadedEnvironment();

    const auto outcome = loaded->callHandlerAndWait(
        menuId, { selectedURLs, targetedURL.value_or(QString()) }, privilege, refused);
    if (!outcome) {
        Log::error(
            "[LuaPluginManager] executePlugin timed out: ", pluginId, " menu '", menuId, "'");
        loaded->api().closeAllProgresses();
        throw LuaError::executionFailed("Plugin execution timed out");
    }
    if (!*outcome)
        loaded->api().closeAllProgresses();
    return outcome->value();
}

QSet<QString> LuaPluginManager::preflightConsent(const PluginEnvironment& environment) const
{
    const auto& plugin = environment.plugin();
    const auto metadata = plugin.metadata();
    QStringList unanswered;
    for (const auto& name :
        metadata ? metadata->permissions.value_or(QStringList()) : QStringList()) {
        const auto permission = PluginPermissionRegistry::permissionNamed(name);
        if (permission && permission->level >= PluginPermissionLevel::Sensitive
            && !PluginConsentManager::shared().consent(plugin.id, name))
            unanswered.append(name);
    }

    QSet<QString> refused;
    for (const auto& name : unanswered) {
        if (!askForPluginConsent(plugin, name))
            refused.insert(name);
    }
    if (!refused.isEmpty()) {
        Log::debug("[LuaPluginManager] Preflight denied permissions for ", plugin.id, ": ",
            QStringList(refused.values()));
    }
    return refused;
}
