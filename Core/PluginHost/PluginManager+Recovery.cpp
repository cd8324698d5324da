#include "Core/Data/AppPaths.h"
#include "Core/PluginHost/PluginEnvironment.h"
#include "Core/PluginHost/PluginManager.h"
#include "Core/Plugins/PluginConfigCache.h"
#include "Core/Plugins/PluginFolder.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Processes/CrashNote.h"

#include <QFileInfo>
#include <QRegularExpression>

QString PluginManager::hiddenPath(const Plugin& plugin, OnTheWay direction) const
{
    const auto time = qRound64(plugin.updatedAt.value_or(plugin.installedAt) * 1'000'000);
    return pluginsDirectory + "/." + plugin.id + (direction == OnTheWay::In ? ".in-" : ".out-")
        + QString::number(time);
}

FolderReplacement::Paths PluginManager::replacementPaths(const Plugin& plugin) const
{
    return { plugin.installPath, hiddenPath(plugin, OnTheWay::In), backupPath(plugin) };
}

bool PluginManager::hasOtherPluginAt(const QString& path, const QString& id) const
{
    const auto plugins = getInstalledPlugins();
    return std::ranges::any_of(plugins,
        [&](const Plugin& plugin) { return plugin.installPath == path && plugin.id != id; });
}

QString PluginManager::backupPath(const Plugin& plugin) const
{
    const auto path = plugin.installPath + ".backup";
    Plugin there;
    there.installPath = path;
    const auto metadata = there.metadata();
    // A plugin may be called like the backup of another one.
    const bool isTaken
        = hasOtherPluginAt(path, plugin.id) || (metadata && metadata->id != plugin.id);
    const QFileInfo file(path);
    return isTaken ? file.path() + "/." + file.fileName() : path;
}

void PluginManager::restoreBackup(const Plugin& plugin) const
{
    if (Files::isTaken(plugin.installPath))
        return;
    const auto backup = backupPath(plugin);
    if (!Files::isTaken(backup))
        return;
    Files::move(backup, plugin.installPath);
    Log::warning("[PluginManager] An update was cut short, restored from its backup: ", plugin.id);
}

void PluginManager::settleInterruptedChanges()
{
    for (const auto& name : Files::list(pluginsDirectory)) {
        try {
            settle(name);
        } catch (const std::exception& error) {
            Log::error("[PluginManager] Couldn't settle ", name, ": ", error);
        }
    }
}

void PluginManager::settle(const QString& hiddenName)
{
    static const QRegularExpression pattern(R"(^\.(.+)\.(in|out)-\d+(\.old)?$)");
    const auto match = pattern.match(hiddenName);
    if (!match.hasMatch())
        return;
    const auto path = pluginsDirectory + '/' + hiddenName;
    const auto id = match.captured(1);
    const auto direction = match.captured(2) == "in" ? OnTheWay::In : OnTheWay::Out;
    const auto installed = getPlugin(id);
    const bool isOfInstalled = installed && hiddenPath(*installed, direction) == path;
    // A new database doesn't know those yet that were installed again since.
    const bool isGone = !installed && !Files::isTaken(pluginsDirectory + '/' + id);

    if (match.hasCaptured(3))
        PluginFolder::discard(path);
    else if (direction == OnTheWay::Out)
        finishRemoval(id, path, isOfInstalled || isGone);
    else if (isOfInstalled)
        FolderReplacement::finish(replacementPaths(*installed));
    else
        undoReplacement(installed, id, path);
    PluginConfigCache::shared().invalidate(id);
    Log::warning("[PluginManager] A change was cut short, settled: ", id);
}

void PluginManager::finishRemoval(const QString& id, const QString& hidden, bool isRemoved)
{
    if (isRemoved) {
        deleteRows(id);
        deleteData(id);
    }
    PluginFolder::discard(hidden);
}

void PluginManager::undoReplacement(
    const std::optional<Plugin>& installed, const QString& id, const QString& incoming) const
{
    auto plugin = installed.value_or(Plugin());
    if (!installed) {
        plugin.id = id;
        plugin.installPath = pluginsDirectory + '/' + id;
    }
    FolderReplacement::undo({ plugin.installPath, incoming, backupPath(plugin) });
}

void PluginManager::disableCrashedPlugin()
{
    const auto note = AppPaths::container() + "/crashed-plugin";
    CrashNote::keepIn(note);
    if (!Files::exists(note))
        return;
    const auto plugin = getPlugin(QString::fromUtf8(Files::contents(note)));
    Files::remove(note);
    if (!plugin || !plugin->enabled)
        return;
    disablePlugin(plugin->id);
    PluginEnvironment::tellThatItFailed(*plugin,
        localized("它让 Tevolta Pro 崩溃了，因此已被禁用。您可以在插件管理器中重新启用它。"));
}
