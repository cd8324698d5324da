#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& mouseModule()
{
    static const LuaAPIModule module {
        .path = "app.mouse",
        .permission = "mouse",
        .systemCapability = SystemCapability::Accessibility,
    };
    return module;
}
