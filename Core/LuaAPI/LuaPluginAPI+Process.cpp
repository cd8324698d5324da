#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& processModule()
{
    static const LuaAPIModule module { .path = "app.process", .permission = "process" };
    return module;
}
