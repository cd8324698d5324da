#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& fileModule()
{
    static const LuaAPIModule module { .path = "app.file", .permission = "file" };
    return module;
}
