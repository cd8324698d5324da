#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& hotkeyModule()
{
    static const LuaAPIModule module { .path = "app.hotkey", .permission = "hotkey" };
    return module;
}
