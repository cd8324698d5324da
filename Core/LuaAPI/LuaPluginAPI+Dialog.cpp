#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& dialogModule()
{
    static const LuaAPIModule module { .path = "app.dialog" };
    return module;
}
