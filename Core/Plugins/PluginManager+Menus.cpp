/*
 * Creates a menu item for each template that has an id, and switches the items off again when they
 * should start disabled.
 */
#include "Core/Plugins/PluginManager.h"

#include "Core/Data/AppDatabase.h"
#include "Core/Data/Sql.h"
#include "Platform/Base/Log.h"

void PluginManager::createMenuInstancesFromTemplates(const Templates& templates, bool enabled)
{
    for (int index = 0; index < templates.size(); ++index) {
        const auto& menuTemplate = *templates[index];
        if (!menuTemplate.id)
            continue;
        // In the context menu an item for the status bar alone would never show.
        const bool isForStatusBar = menuTemplate.showInStatusBar && !menuTemplate.showInContextMenu;
        // The index counts skipped templates, too, so the others keep their place in the list. A
        // template for both places goes to the context menu.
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
