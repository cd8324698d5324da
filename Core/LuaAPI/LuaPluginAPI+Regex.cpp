#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& regexModule()
{
    static const LuaAPIModule module { .path = "app.regex" };
    return module;
}
