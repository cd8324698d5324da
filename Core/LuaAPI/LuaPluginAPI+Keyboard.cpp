#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& keyboardModule()
{
    static const LuaAPIModule module {
        .path = "app.keyboard",
        .permission = "keyboard",
        .systemCapability = SystemCapability::Accessibility,
    };
    return module;
}
