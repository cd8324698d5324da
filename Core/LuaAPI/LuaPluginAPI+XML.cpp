#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& xmlModule()
{
    static const LuaAPIModule module { .path = "app.xml" };
    return module;
}
