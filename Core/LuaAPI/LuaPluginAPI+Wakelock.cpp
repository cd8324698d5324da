#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& wakelockModule()
{
    static const LuaAPIModule module { .path = "app.wakelock", .permission = "wakelock" };
    return module;
}
