#include "Core/PluginHost/LuaPluginManager.h"
#include "Core/PluginHost/PluginEnvironment.h"
#include "Platform/Base/Log.h"

std::optional<QList<LuaPluginMenuItem>> LuaPluginManager::getPluginMenuItems(
    const QString& pluginId) const
{
    if (const auto loaded = environment(pluginId))
        return loaded->menuItems();
    Log::warning("[LuaPluginManager] Plugin environment not found: ", pluginId);
    return std::nullopt;
}

std::shared_ptr<const PluginLocalization> LuaPluginManager::pluginLocalization(
    const QString& pluginId) const
{
    const auto loaded = environment(pluginId);
    return loaded ? loaded->api().localization() : nullptr;
}

QString LuaPluginManager::localizedString(const QString& text, const QString& pluginId) const
{
    const auto loaded = environment(pluginId);
    return loaded ? loaded->api().translated(text) : text;
}

QString LuaPluginManager::getDynamicMenuTitle(const QString& pluginId, const QString& menuId,
    const QString& defaultTitle, const std::optional<QString>& targetedURL,
    const QStringList& selectedURLs) const
{
    const auto loaded = environment(pluginId);
    if (!loaded) {
        Log::warning("[LuaPluginManager] Plugin environment not found: ", pluginId);
        return defaultTitle;
    }
    return loaded->dynamicTitleAndWait(
        menuId, defaultTitle, { selectedURLs, targetedURL.value_or(QString()) });
}
