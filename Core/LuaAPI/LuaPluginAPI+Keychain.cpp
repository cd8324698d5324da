#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& keychainModule()
{
    static const LuaAPIModule module { .path = "app.keychain", .permission = "keychain" };
    return module;
}
