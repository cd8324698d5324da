#include "Core/Plugins/LuaPluginManager.h"

#include "Core/Lua/LuaError.h"

LuaPluginManager& LuaPluginManager::shared()
{
    static auto* manager = new LuaPluginManager;
    return *manager;
}

Value LuaPluginManager::executePlugin(const QString& pluginId, const QString&,
    const std::optional<QString>&, const QStringList&, const QString&)
{
    throw LuaError::executionFailed("Plugin environment not found: " + pluginId);
}
