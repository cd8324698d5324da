#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& defaultsModule()
{
    static const LuaAPIModule module { .path = "app.defaults", .permission = "defaults" };
    return module;
}
