#pragma once

#include "Core/Data/MenuTemplateManager.h"

/// One plugin in the template library, with the templates that it brings.
struct PluginSubGroup {
    QString pluginId;
    QString pluginName;
    /// The picture's file, which may be missing.
    std::optional<QString> iconPath;
    MenuTemplateManager::Templates templates;
};
