/*
 * Reads plugin rows, switches plugins on and off, and rebuilds their menu templates from
 * plugin.json. The methods that change something take the lock in an inner scope, write the rows
 * there, and post the plugin change after that scope has ended. All switching runs through
 * writeEnabled, so a plugin's row and its menu items change together. Repair makes the menu items
 * anew, whereas a reload replaces the templates and leaves the items alone.
 */
#include "Core/PluginHost/PluginManager.h"

#include "Core/Data/AppDatabase.h"
#include "Core/Data/Notifications.h"
#include "Core/PluginHost/PluginMenuReader.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"

namespace {

const QString& actionFor(bool enabled)
{
    return enabled ? PluginNotification::enable : PluginNotification::disable;
}

}

QList<Plugin> PluginManager::getInstalledPlugins(bool enabledOnly) const
{
    return m_database.read(enabledOnly ? Plugin::allEnabled : Plugin::all);
}

std::optional<Plugin> PluginManager::getPlugin(const QString& id) const
{
    return m_database.read([&](SQLite::Database& database) { return Plugin::find(database, id); });
}

// For callers that can't go on without the row: where getPlugin answers with nothing, this throws.
Plugin PluginManager::installedPlugin(const QString& id) const
{
    if (const auto plugin = getPlugin(id))
        return *plugin;
    throw makeError(localized("插件「%@」没有安装。", id));
}

void PluginManager::enablePlugin(const QString& id)
{
    {
        const auto turn = lock();
        writeEnabled(id, true);
    }
    Log::info("[PluginManager] Plugin enabled: ", id);
    postPluginChanged(PluginNotification::enable, id);
}

void PluginManager::disablePlugin(const QString& id)
{
    {
        const auto turn = lock();
        writeEnabled(id, false);
    }
    Log::info("[PluginManager] Plugin disabled: ", id);
    postPluginChanged(PluginNotification::disable, id);
}

void PluginManager::setPluginEnabled(const QString& id, bool enabled)
{
    {
        const auto turn = lock();
        writeEnabled(id, enabled);
    }
    Log::info("[PluginManager] Plugin ", id, " set to: ", enabled);
    postPluginChanged(actionFor(enabled), id);
}

bool PluginManager::togglePlugin(const QString& id)
{
    bool enabled = false;
    {
        const auto turn = lock();
        // The old state is read under the same lock as the write. Otherwise two toggles at once
        // could both read false and both write true, and one of them would be lost.
        enabled = !installedPlugin(id).enabled;
        writeEnabled(id, enabled);
    }
    Log::info("[PluginManager] Plugin toggled: ", id, " -> ", enabled);
    postPluginChanged(actionFor(enabled), id);
    return enabled;
}

void PluginManager::writeEnabled(const QString& id, bool enabled)
{
    // Both changes go into one write, and the menus hear of it once that has returned, so a write
    // that throws announces nothing.
    m_database.write([&](SQLite::Database& database) {
        Plugin::setEnabled(database, id, enabled);
        MenuManager::setPluginMenuItemsEnabled(database, id, enabled);
    });
    m_menus.notifyChange();
}

void PluginManager::repairPluginMenuTemplates(const QString& id)
{
    {
        const auto turn = lock();
        const auto plugin = installedPlugin(id);
        const auto manifest = plugin.installPath + "/plugin.json";
        if (!Files::exists(manifest))
            throw makeError("plugin.json not found: " + manifest);
        // Parsed before the write, so that a manifest that can't be read throws while the old
        // templates and items are still there.
        const auto templates
            = PluginMenuReader::parseMenuTemplatesFromPluginJson(manifest, id, plugin.installPath);

        m_database.write([&](SQLite::Database& database) {
            // Without this the new items would be added to the old ones. They take over the
            // plugin's present state, so repairing a disabled plugin doesn't switch its menus on.
            MenuManager::deletePluginMenuItems(database, id);
            MenuTemplateManager::replacePluginTemplates(database, id, templates);
            createMenuInstancesFromTemplates(database, templates, plugin.enabled);
        });
        if (templates.isEmpty()) {
            Log::warning("[PluginManager] No menus found in plugin.json for: ", id);
        } else {
            Log::info(
                "[PluginManager] Synced ", templates.size(), " menu templates for plugin: ", id);
        }
    }
    m_menus.notifyChange();
    postPluginChanged(PluginNotification::repair, id);
}

void PluginManager::reloadAllPluginTemplates()
{
    int count = 0;
    {
        const auto turn = lock();
        for (const auto& plugin : getInstalledPlugins()) {
            if (!Files::exists(plugin.installPath + "/plugin.json"))
                continue;
            // A plugin that fails is logged and the next one gets its turn. Of three plugins, one
            // without plugin.json and one that throws, count ends at 1, and a single notification
            // without an id goes out.
            try {
                reloadTemplates(plugin);
                ++count;
            } catch (const std::exception& error) {
                Log::error(
                    "[PluginManager] Failed to reload templates for ", plugin.id, ": ", error);
            }
        }
    }
    if (count == 0)
        return;
    Log::info("[PluginManager] Reloaded menu templates for ", count, " plugins");
    postPluginChanged(PluginNotification::sync);
}

void PluginManager::reloadTemplates(const Plugin& plugin)
{
    const auto manifest = plugin.installPath + "/plugin.json";
    const auto metadata = PluginMetadata::loadFromFile(manifest);
    // Its templates would pile up under the other plugin's id.
    if (metadata.id != plugin.id)
        throw makeError("Plugin ID mismatch: expected " + plugin.id + ", got " + metadata.id);
    auto reloaded = plugin;
    // The date moves only with the version: reloading 1.2 over 1.2 keeps updatedAt, while 1.3 over
    // 1.2 sets both.
    if (metadata.version != plugin.version) {
        reloaded.version = metadata.version;
        reloaded.updatedAt = currentTime();
    }
    const auto templates = PluginMenuReader::parseMenuTemplatesFromPluginJson(
        manifest, plugin.id, plugin.installPath);
    m_database.write([&](SQLite::Database& database) {
        reloaded.update(database);
        MenuTemplateManager::replacePluginTemplates(database, plugin.id, templates);
    });
}
