#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& chooserModule()
{
    static const LuaAPIModule module { .path = "app.chooser", .permission = "chooser" };
    return module;
}
