#include "Core/Data/AppPaths.h"
#include "Core/LuaAPI/LuaAPIModules.h"
#include "Core/LuaAPI/LuaPluginAPI.h"
#include "Core/Plugins/Plugin.h"
#include "Platform/Base/Log.h"

namespace {

LuaResult selectedFiles(LuaPluginAPI& api, const LuaArguments&)
{
    const auto& files = api.selectedFiles();
    Log::debug("[LuaPluginAPI] app.context.selectedFiles returning ", files.size(), " files");
    return files;
}

LuaResult currentDirectory(LuaPluginAPI& api, const LuaArguments&)
{
    return api.currentDirectory();
}

LuaResult pluginsDirectory(LuaPluginAPI&, const LuaArguments&)
{
    return AppPaths::pluginsDirectory();
}

LuaResult pluginDirectory(LuaPluginAPI& api, const LuaArguments&)
{
    return api.currentPlugin() ? api.currentPlugin()->installPath : QString();
}

LuaResult dataDirectory(LuaPluginAPI& api, const LuaArguments&)
{
    if (!api.currentPlugin())
        return LuaResult::failure("No plugin context");
    return AppPaths::pluginDataDirectory(api.currentPlugin()->id);
}

}

const LuaAPIModule& contextModule()
{
    static const LuaAPIModule module {
        .path = "app.context",
        .functions = {
            { .name = "selectedFiles", .handler = selectedFiles },
            { .name = "currentDirectory", .handler = currentDirectory },
            { .name = "pluginsDirectory", .handler = pluginsDirectory },
            { .name = "pluginDirectory", .handler = pluginDirectory },
            { .name = "dataDirectory", .since = "1.3.0", .handler = dataDirectory },
        },
    };
    return module;
}
