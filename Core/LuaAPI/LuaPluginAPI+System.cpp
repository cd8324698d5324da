#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& systemModule()
{
    static const LuaAPIModule module { .path = "app.system", .permission = "system" };
    return module;
}
