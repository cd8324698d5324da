#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& clipboardModule()
{
    static const LuaAPIModule module { .path = "app.clipboard", .permission = "clipboard" };
    return module;
}
