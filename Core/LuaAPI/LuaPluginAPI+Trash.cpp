#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& trashModule()
{
    static const LuaAPIModule module { .path = "app.trash", .permission = "trash" };
    return module;
}
