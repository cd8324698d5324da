#pragma once

#include "Core/Data/MenuTemplateManager.h"
#include "Platform/Base/Values/Value.h"

/// Makes menu templates from the entries that a manifest declares under `menus`. Stores nothing.
class PluginMenuReader {
public:
    using Templates = MenuTemplateManager::Templates;

    /// In the user's language, with the translations in the plugin's folder. One faulty entry makes
    /// it fail.
    static Templates parseMenuTemplatesFromPluginJson(
        const QString& path, const QString& pluginId, const QString& pluginDirectory);
    static std::shared_ptr<MenuTemplate> parseMenuTemplateFromPluginJson(
        const Value& entry, const QString& pluginId, int sortOrder, const QString& pluginType);
};
