#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& finderModule()
{
    static const LuaAPIModule module { .path = "app.finder", .permission = "finder" };
    return module;
}
