#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& networkModule()
{
    static const LuaAPIModule module { .path = "app.network", .permission = "network" };
    return module;
}
