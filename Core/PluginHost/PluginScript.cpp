#include "Core/PluginHost/PluginScript.h"

#include "Core/Lua/LuaEngine.h"
#include "Core/PluginHost/PluginBootstrap.h"
#include "Core/Plugins/PluginMetadata.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/InsideFolder.h"

#include <QRegularExpression>

std::optional<QString> mainScriptPath(const QString& pluginFolder, const PluginMetadata& metadata)
{
    const auto path = pluginFolder + '/' + metadata.mainScript();
    return Files::exists(path) && isInside(path, pluginFolder) ? std::optional(path) : std::nullopt;
}

std::optional<QString> mistakeIn(const QString& script)
{
    const auto queue = LuaEngine::makeQueue("net.brenlow.Tevolta.mistakes");
    const auto answer = queue->sync([&] {
        return std::make_shared<LuaEngine>(queue)->execute(
            "return (select(2, loadfile(" + PluginBootstrap::literal(script) + ")))");
    });
    static const QRegularExpression nameAndLine(R"([^/]+:\d+: .*)");
    const auto mistake = nameAndLine.match(answer.text().value_or(QString()));
    return mistake.hasMatch() ? std::optional(mistake.captured()) : std::nullopt;
}
