#pragma once

#include <optional>
#include <QString>

struct PluginMetadata;

/// The plugin's main script; nothing when it is missing or lies outside the plugin's folder, links
/// resolved.
std::optional<QString> mainScriptPath(const QString& pluginFolder, const PluginMetadata& metadata);

/// What keeps Lua from reading a script, with the script's name and the line; nothing when it can.
std::optional<QString> mistakeIn(const QString& script);
