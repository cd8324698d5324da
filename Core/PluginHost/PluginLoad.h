#pragma once

#include "Core/LuaAPI/LuaPluginAPI.h"
#include "Core/PluginHost/LuaPluginManager.h"
#include "Platform/Base/Queues/Answer.h"

struct LuaPluginManager::Load {
    Plugin plugin;
    PluginMetadata metadata;
    Answer<bool> isLoaded {};
    Answer<bool> hasEnded {};
    // Guarded by the manager's lock.
    bool isVoid = false;
    /// While the main script runs.
    std::shared_ptr<LuaPluginAPI> api {};
    bool hasPostedOnLoad = false;
};
