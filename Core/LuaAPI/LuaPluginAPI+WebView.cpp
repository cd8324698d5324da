#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& webViewModule()
{
    static const LuaAPIModule module { .path = "app.webview", .permission = "webview" };
    return module;
}
