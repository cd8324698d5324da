#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& dockModule()
{
    static const LuaAPIModule module { .path = "app.dock", .permission = "dock" };
    return module;
}
