#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& pathModule()
{
    static const LuaAPIModule module { .path = "app.path" };
    return module;
}
