#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& cryptoModule()
{
    static const LuaAPIModule module { .path = "app.crypto", .permission = "crypto" };
    return module;
}
