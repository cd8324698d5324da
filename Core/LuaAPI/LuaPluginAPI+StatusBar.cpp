#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& statusBarModule()
{
    static const LuaAPIModule module { .path = "app.statusbar", .permission = "statusbar" };
    return module;
}
