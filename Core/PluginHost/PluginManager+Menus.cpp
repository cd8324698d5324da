#include "Core/PluginHost/PluginManager.h"

#include "Platform/Base/Log.h"

void PluginManager::createMenuInstancesFromTemplates(
    SQLite::Database& database, const Templates& templates, bool enabled)
{
    for (int index = 0; index < templates.size(); ++index) {
        const auto& menuTemplate = *templates[index];
        auto item = menuTemplate.makeMenuItem();
        // In the context menu an item for the status bar alone would never show.
        const bool isForStatusBar = menuTemplate.showInStatusBar && !menuTemplate.showInContextMenu;
        item.menuLocation = isForStatusBar ? MenuLocation::statusBar : MenuLocation::context;
        item.sortOrder = index;
        item.enabled = enabled;
        item.insert(database);
    }
    Log::info("[PluginManager] Created ", templates.size(), " menu instances from templates");
}
