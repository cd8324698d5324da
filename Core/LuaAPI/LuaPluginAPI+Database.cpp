#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& databaseModule()
{
    static const LuaAPIModule module { .path = "app.database", .permission = "database" };
    return module;
}
