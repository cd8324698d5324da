#include "Core/PluginHost/PluginScript.h"

#include "Core/Plugins/PluginMetadata.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/InsideFolder.h"

std::optional<QString> mainScriptPath(const QString& pluginFolder, const PluginMetadata& metadata)
{
    const auto path = pluginFolder + '/' + metadata.mainScript();
    return Files::exists(path) && isInside(path, pluginFolder) ? std::optional(path) : std::nullopt;
}
