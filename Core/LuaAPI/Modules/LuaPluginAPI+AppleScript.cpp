#include "Core/LuaAPI/AppleScript.h"
#include "Core/LuaAPI/LuaAPIModules.h"
#include "Core/LuaAPI/LuaPluginAPI.h"
#include "Platform/Base/Log.h"

namespace {

LuaResult execute(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto [source] = arguments.all<QString>("Missing script parameter");
    Log::info("[LuaPluginAPI+AppleScript] Plugin '", api.pluginId(), "' executing AppleScript (",
        source.size(), " chars)");
    return AppleScript::run(source);
}

LuaResult executeFile(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto [path] = arguments.all<QString>("Missing path parameter");
    Log::info("[LuaPluginAPI+AppleScript] Plugin '", api.pluginId(),
        "' executing AppleScript file: ", path);
    return AppleScript::runFile(path);
}

}

const LuaAPIModule& appleScriptModule()
{
    static const LuaAPIModule module {
        .path = "app.applescript",
        .permission = "applescript",
        .functions = {
            { .name = "execute", .handler = execute },
            { .name = "executeFile", .handler = executeFile },
        },
    };
    return module;
}
