#include "Core/Data/AppPaths.h"

#include "Platform/Base/Files/ContainerFolder.h"
#include "Platform/Base/Files/PathBytes.h"

#include <algorithm>
#include <cerrno>
#include <QDir>
#include <QFileInfo>
#include <sys/stat.h>

namespace {

QString folder(const QString& name)
{
    const auto path = containerFolder() + '/' + name;
    // The user may have put a link there, to a share that doesn't answer. This doesn't follow it.
    if (mkdir(pathBytes(path).constData(), 0777) != 0 && errno == ENOENT)
        QDir().mkpath(path);
    return path;
}

/// The id comes from a manifest that someone else wrote, and the folder is deleted with all it
/// holds when the plugin goes: it must not lead anywhere else.
QString folderName(const QString& pluginId)
{
    if (AppPaths::isFolderName(pluginId))
        return pluginId;
    return '%' + QString::fromLatin1(pluginId.toUtf8().toHex('%').toUpper());
}

}

QString AppPaths::container() { return containerFolder(); }
QString AppPaths::logsDirectory() { return folder("Logs"); }
QString AppPaths::resourcesDirectory() { return folder("Resources"); }
QString AppPaths::templatesDirectory() { return folder("Resources/templates"); }
QString AppPaths::iconsDirectory() { return folder("Resources/icons"); }
QString AppPaths::pluginsDirectory() { return folder("Plugins"); }
QString AppPaths::pluginDataDirectory() { return folder("PluginData"); }
QString AppPaths::pluginDataDirectory(const QString& pluginId)
{
    return folder("PluginData/" + folderName(pluginId));
}
bool AppPaths::hasPluginData(const QString& pluginId)
{
    return QFileInfo::exists(pluginDataDirectory() + '/' + folderName(pluginId));
}
QString AppPaths::pluginSecretsFile(const QString& pluginId)
{
    return folder("PluginSecrets") + '/' + folderName(pluginId) + ".json";
}
QString AppPaths::pluginPagesDirectory(const QString& pluginId)
{
    return folder("PluginPages/" + folderName(pluginId));
}
bool AppPaths::isFolderName(const QString& pluginId)
{
    return !pluginId.isEmpty() && pluginId != "." && pluginId != ".."
        && std::none_of(pluginId.begin(), pluginId.end(), [](QChar character) {
               return character == '/' || character == '\\'
                   || character.category() == QChar::Other_Control;
           });
}
QString AppPaths::tmpDirectory() { return folder("tmp"); }
QString AppPaths::copyNotesDirectory() { return folder("Copies"); }
QString AppPaths::menuIconsDirectory() { return folder("tmp/menu-icons"); }
