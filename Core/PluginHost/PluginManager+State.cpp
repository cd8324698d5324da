#include "Core/PluginHost/PluginManager.h"

#include "Core/Data/AppDatabase.h"
#include "Core/Data/Notifications.h"
#include "Core/Data/Sql.h"
#include "Core/PluginHost/PluginMenuReader.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Log.h"

namespace {

const QString& actionFor(bool enabled)
{
    return enabled ? PluginNotification::enable : PluginNotification::disable;
}

}

QList<Plugin> PluginManager::getInstalledPlugins(bool enabledOnly) const
{
    return m_database.read([&](SQLite::Database& database) {
        return Sql::records<Plugin>(SQLite::Statement(database,
            enabledOnly ? "SELECT * FROM plugins WHERE enabled = 1" : "SELECT * FROM plugins"));
    });
}

std::optional<Plugin> PluginManager::getPlugin(const QString& id) const
{
    return m_database.read([&](SQLite::Database& database) {
        auto row = Sql::statement(database, "SELECT * FROM plugins WHERE id = ?", id);
        return row.executeStep() ? std::optional(Plugin::fromRow(row)) : std::nullopt;
    });
}

Plugin PluginManager::installedPlugin(const QString& id) const
{
    if (const auto plugin = getPlugin(id))
        return *plugin;
    throw makeError("Plugin not found: " + id);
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
        enabled = !installedPlugin(id).enabled;
        writeEnabled(id, enabled);
    }
    Log::info("[PluginManager] Plugin toggled: ", id, " -> ", enabled);
    postPluginChanged(actionFor(enabled), id);
    return enabled;
}

void PluginManager::writeEnabled(const QString& id, bool enabled)
{
    m_database.write([&](SQLite::Database& database) {
        Sql::execute(database, "UPDATE plugins SET enabled = ? WHERE id = ?", enabled, id);
    });
    if (enabled)
        m_menus.enablePluginMenuItems(id);
    else
        m_menus.disablePluginMenuItems(id);
}

void PluginManager::repairPluginMenuTemplates(const QString& id)
{
    {
        const auto turn = lock();
        const auto plugin = installedPlugin(id);
        const auto manifest = plugin.installPath + "/plugin.json";
        if (!Files::exists(manifest))
            throw makeError("plugin.json not found: " + manifest);
        const auto templates
            = PluginMenuReader::parseMenuTemplatesFromPluginJson(manifest, id, plugin.installPath);

        m_templates.deletePlugin(id);
        m_menus.deletePluginMenuItems(id);
        if (templates.isEmpty()) {
            Log::warning("[PluginManager] No menus found in plugin.json for: ", id);
        } else {
            m_templates.insertPluginTemplates(templates);
            Log::info(
                "[PluginManager] Synced ", templates.size(), " menu templates for plugin: ", id);
            createMenuInstancesFromTemplates(templates, plugin.enabled);
        }
    }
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
    if (metadata.version != plugin.version) {
        m_database.write([&](SQLite::Database& database) {
            Sql::execute(database, "UPDATE plugins SET version = ?, updated_at = ? WHERE id = ?",
                metadata.version, currentTime(), plugin.id);
        });
    }
    const auto templates = PluginMenuReader::parseMenuTemplatesFromPluginJson(
        manifest, plugin.id, plugin.installPath);
    m_database.write(
        [&](SQLite::Database& database) { replaceTemplates(database, plugin.id, templates); });
}
