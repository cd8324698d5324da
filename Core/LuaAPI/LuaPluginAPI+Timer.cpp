#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& timerModule()
{
    static const LuaAPIModule module { .path = "app.timer", .permission = "timer" };
    return module;
}
