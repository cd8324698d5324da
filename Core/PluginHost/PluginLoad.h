#pragma once

#include "Core/PluginHost/LuaPluginManager.h"
#include "Platform/Base/Queues/Answer.h"

struct LuaPluginManager::Load {
    Plugin plugin;
    PluginMetadata metadata;
    Answer<bool> isLoaded {};
    // Guarded by the manager's lock.
    bool isVoid = false;
    bool hasPostedOnLoad = false;
};
