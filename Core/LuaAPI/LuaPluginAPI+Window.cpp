#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& windowModule()
{
    static const LuaAPIModule module {
        .path = "app.window",
        .permission = "window",
        .systemCapability = SystemCapability::Accessibility,
    };
    return module;
}
