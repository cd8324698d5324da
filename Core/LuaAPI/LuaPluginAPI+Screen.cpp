#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& screenModule()
{
    static const LuaAPIModule module {
        .path = "app.screen",
        .permission = "screen",
        .systemCapability = SystemCapability::ScreenRecording,
    };
    return module;
}
