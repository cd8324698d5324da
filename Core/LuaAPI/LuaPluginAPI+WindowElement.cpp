#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& windowElementModule()
{
    static const LuaAPIModule module {
        .path = "app.window.element",
        .permission = "window",
        .gatingPath = "app.window",
        .systemCapability = SystemCapability::Accessibility,
    };
    return module;
}
