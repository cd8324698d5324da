#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& shellModule()
{
    static const LuaAPIModule module { .path = "app.shell", .permission = "shell" };
    return module;
}
