#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& csvModule()
{
    static const LuaAPIModule module { .path = "app.csv" };
    return module;
}
