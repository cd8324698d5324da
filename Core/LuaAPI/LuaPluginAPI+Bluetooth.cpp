#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& bluetoothModule()
{
    static const LuaAPIModule module {
        .path = "app.bluetooth",
        .permission = "bluetooth",
        .systemCapability = SystemCapability::Bluetooth,
    };
    return module;
}
