#pragma once

#include "Platform/Base/Value.h"

#include <optional>
#include <QStringList>

/// Hosts the plugins and runs their menu actions.
class LuaPluginManager {
public:
    static LuaPluginManager& shared();

    /// Runs the handler of a plugin's menu entry; blocks, so never on the main thread. Answers what
    /// the handler returns; throws its error.
    Value executePlugin(const QString& pluginId, const QString& menuId,
        const std::optional<QString>& targetedURL, const QStringList& selectedURLs,
        const QString& privilege);
};
