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

    /// The text as Lua reads it back unchanged.
    static QString literal(const QString& text);
};
