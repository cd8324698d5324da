#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& powerModule()
{
    static const LuaAPIModule module { .path = "app.power", .permission = "power" };
    return module;
}
