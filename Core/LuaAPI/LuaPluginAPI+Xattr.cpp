#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& xattrModule()
{
    static const LuaAPIModule module { .path = "app.xattr", .permission = "xattr" };
    return module;
}
