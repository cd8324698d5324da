#pragma once

#include "Core/Lua/LuaError.h"

/// An action of a plugin didn't run, and the user sees why: an earlier click on it still waits for
/// an answer, or its plugin has just gone. There is nothing to tell.
class PluginActionDropped : public LuaError {
public:
    explicit PluginActionDropped(const QString& pluginId)
        : LuaError(executionFailed("Dropped an action of " + pluginId))
    {
    }
};
