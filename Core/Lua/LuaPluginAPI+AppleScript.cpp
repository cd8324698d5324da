/*
 * Describes the module `app.applescript`, which asks for the permission "applescript".
 */
#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& appleScriptModule()
{
    static const LuaAPIModule module { .path = "app.applescript", .permission = "applescript" };
    return module;
}
