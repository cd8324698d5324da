#include "Core/LuaAPI/HandleRegistry.h"

LuaFunction watcherCallback(const LuaArguments& arguments)
{
    if (arguments.count() < 2)
        throw AppError("LuaPluginAPI", 0, "Missing callback function argument");
    const auto callback = arguments.function(1);
    if (!callback)
        throw AppError("LuaPluginAPI", 0, "Second argument must be a function");
    return *callback;
}
