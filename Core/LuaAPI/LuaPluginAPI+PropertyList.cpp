#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& plistModule()
{
    static const LuaAPIModule module { .path = "app.plist", .permission = "plist" };
    return module;
}
