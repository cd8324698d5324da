#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& dateModule()
{
    static const LuaAPIModule module { .path = "app.date" };
    return module;
}
