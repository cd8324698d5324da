#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& applicationModule()
{
    static const LuaAPIModule module { .path = "app.application", .permission = "application" };
    return module;
}
