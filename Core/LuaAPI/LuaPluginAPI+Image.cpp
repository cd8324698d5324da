#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& imageModule()
{
    static const LuaAPIModule module { .path = "app.image", .permission = "image" };
    return module;
}
