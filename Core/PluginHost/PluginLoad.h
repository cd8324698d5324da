#pragma once

#include "Core/LuaAPI/LuaPluginAPI.h"
#include "Core/PluginHost/LuaPluginManager.h"
#include "Platform/Base/Queues/Answer.h"
#include "Platform/Base/Queues/Outcome.h"

struct LuaPluginManager::Load {
    Plugin plugin;
    PluginMetadata metadata;
    Answer<Outcome<void>> outcome {};
    Answer<bool> hasEnded {};
    // Guarded by the manager's lock.
    bool isVoid = false;
    /// While the main script runs.
    std::shared_ptr<LuaPluginAPI> api {};
};
