#include "Core/LuaAPI/LuaAPIModules.h"

const LuaAPIModule& metadataModule()
{
    static const LuaAPIModule module { .path = "app.metadata", .permission = "metadata" };
    return module;
}
