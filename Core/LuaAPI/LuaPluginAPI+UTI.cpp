#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& utiModule()
{
    static const LuaAPIModule module { .path = "app.uti" };
    return module;
}
