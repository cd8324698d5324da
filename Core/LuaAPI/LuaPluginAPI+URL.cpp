#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& urlModule()
{
    static const LuaAPIModule module { .path = "app.url" };
    return module;
}
