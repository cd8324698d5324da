/*
 * Describes the module `app.thread` without naming a permission for it.
 */
#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& threadModule()
{
    static const LuaAPIModule module { .path = "app.thread" };
    return module;
}
