#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& stringModule()
{
    static const LuaAPIModule module { .path = "app.string" };
    return module;
}
