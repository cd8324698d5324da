#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& colorModule()
{
    static const LuaAPIModule module { .path = "app.color" };
    return module;
}
