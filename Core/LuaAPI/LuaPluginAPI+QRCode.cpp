#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& qrcodeModule()
{
    static const LuaAPIModule module { .path = "app.qrcode", .permission = "qrcode" };
    return module;
}
