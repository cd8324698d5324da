#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& webSocketModule()
{
    static const LuaAPIModule module { .path = "app.websocket", .permission = "websocket" };
    return module;
}
