#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& archiveModule()
{
    static const LuaAPIModule module { .path = "app.archive", .permission = "archive" };
    return module;
}
