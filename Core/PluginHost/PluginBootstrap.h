#pragma once

#include <QString>

class LuaEngine;

/// What a plugin's code finds in its Lua state before its first line runs.
struct PluginBootstrap {
    QString id;
    QString name;
    QString version;
    QString author;
    QString description;
    QString folder;
    QString mainScript;

    /// Prepares the state and runs the main script; throws what fails in Lua.
    void run(LuaEngine& engine) const;

    /// Is this the failure of a menu item whose entry the plugin doesn't have? An update may have
    /// left it out.
    static bool isMissingEntry(const QString& failure);

    /// The text as Lua reads it back unchanged.
    static QString literal(const QString& text);
};
