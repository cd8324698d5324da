#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& settingsModule()
{
    static const LuaAPIModule module { .path = "app.settings" };
    return module;
}
