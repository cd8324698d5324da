#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& audioModule()
{
    static const LuaAPIModule module { .path = "app.audio", .permission = "audio" };
    return module;
}
