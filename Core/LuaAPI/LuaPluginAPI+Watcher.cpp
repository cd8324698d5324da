#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& watcherModule()
{
    static const LuaAPIModule module { .path = "app.watcher", .permission = "watcher" };
    return module;
}
