#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& httpModule()
{
    static const LuaAPIModule module { .path = "app.http", .permission = "http" };
    return module;
}
