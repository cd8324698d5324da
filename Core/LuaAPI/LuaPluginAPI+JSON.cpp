#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& jsonModule()
{
    static const LuaAPIModule module { .path = "app.json" };
    return module;
}
