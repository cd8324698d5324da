#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& locationModule()
{
    static const LuaAPIModule module {
        .path = "app.location",
        .permission = "location",
        .systemCapability = SystemCapability::Location,
    };
    return module;
}
