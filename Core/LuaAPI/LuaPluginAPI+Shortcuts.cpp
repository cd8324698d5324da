#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& shortcutsModule()
{
    static const LuaAPIModule module { .path = "app.shortcuts", .permission = "shortcuts" };
    return module;
}
