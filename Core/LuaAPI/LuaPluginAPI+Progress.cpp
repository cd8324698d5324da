#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& progressModule()
{
    static const LuaAPIModule module { .path = "app.progress" };
    return module;
}
