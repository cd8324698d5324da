#include "Core/PluginHost/PluginScript.h"

#include "Core/Lua/LuaEngine.h"
#include "Core/Lua/LuaError.h"
#include "Core/PluginHost/PluginBootstrap.h"
#include "Core/Plugins/PluginMetadata.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/InsideFolder.h"

std::optional<QString> mainScriptPath(const QString& pluginFolder, const PluginMetadata& metadata)
{
    const auto path = pluginFolder + '/' + metadata.mainScript();
    return Files::exists(path) && isInside(path, pluginFolder) ? std::optional(path) : std::nullopt;
}

std::optional<QString> mistakeIn(const QString& script)
{
    const auto queue = LuaEngine::makeQueue("net.brenlow.Tevolta.mistakes");
    // Raised and not returned: a result is lost when it isn't UTF-8. Lua quotes the script as it
    // is, and cuts a long path in the middle of a character.
    const auto check = "local _, message = loadfile(" + PluginBootstrap::literal(script) + R"lua()
        local mistake = message and message:match("[^/]+:%d+: [^\n]*")
        if mistake then error(mistake, 0) end
    )lua";
    try {
        queue->sync([&] { std::make_shared<LuaEngine>(queue)->execute(check); });
    } catch (const LuaError& error) {
        return error.text();
    }
    return std::nullopt;
}
