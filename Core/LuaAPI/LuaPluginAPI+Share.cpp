#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& shareModule()
{
    static const LuaAPIModule module { .path = "app.share", .permission = "share" };
    return module;
}
