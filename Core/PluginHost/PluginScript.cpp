#include "Core/PluginHost/PluginScript.h"

#include "Core/Plugins/PluginMetadata.h"

#include <QFileInfo>

std::optional<QString> mainScriptPath(const QString& pluginFolder, const PluginMetadata& metadata)
{
    const auto path = pluginFolder + '/' + metadata.mainScript();
    const auto folder = QFileInfo(pluginFolder).canonicalFilePath();
    const auto script = QFileInfo(path).canonicalFilePath();
    const bool isInside = !folder.isEmpty() && script.startsWith(folder + '/');
    return isInside ? std::optional(path) : std::nullopt;
}
