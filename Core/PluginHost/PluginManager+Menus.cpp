#include "Core/PluginHost/PluginManager.h"

#include "Core/Data/AppDatabase.h"
#include "Core/Data/Sql.h"
#include "Platform/Base/Log.h"

void PluginManager::replaceTemplates(
    SQLite::Database& database, const QString& pluginId, const Templates& templates)
{
    QHash<QString, std::optional<qint64>> earlierIds;
    for (const auto& earlier : Sql::records<MenuTemplate>(Sql::statement(
             database, "SELECT * FROM menu_templates WHERE plugin_id = ?", pluginId)))
        earlierIds.insert(earlier->pluginMenuId.value_or(QString()), earlier->id);
    Sql::execute(database, "DELETE FROM menu_templates WHERE plugin_id = ?", pluginId);
    for (const auto& menuTemplate : templates) {
        menuTemplate->id = earlierIds.take(*menuTemplate->pluginMenuId);
        menuTemplate->insert(database);
    }
}

void PluginManager::createMenuInstancesFromTemplates(const Templates& templates, bool enabled)
{
    for (int index = 0; index < templates.size(); ++index) {
        const auto& menuTemplate = *templates[index];
        if (!menuTemplate.id)
            continue;
        // In the context menu an item for the status bar alone would never show.
        const bool isForStatusBar = menuTemplate.showInStatusBar && !menuTemplate.showInContextMenu;
        const auto itemId = m_menus.createFromTemplate(*menuTemplate.id, index,
            isForStatusBar ? MenuLocation::statusBar : MenuLocation::context);
        if (!enabled) {
            m_database.write([&](SQLite::Database& database) {
                Sql::execute(database, "UPDATE menu_items SET enabled = 0 WHERE id = ?", itemId);
            });
        }
    }
    Log::info("[PluginManager] Created ", templates.size(), " menu instances from templates");
}
