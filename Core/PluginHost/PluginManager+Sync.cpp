/*
 * Brings the plugin rows in line with the folders in the plugins directory. A first pass under the
 * lock finishes interrupted changes, maps ids to folders, follows folders that have moved and
 * collects the ids whose folder has gone. The lock is then released, as uninstalling runs plugin
 * code; uninstalling, translating and registering each take it again and look at the rows afresh.
 * Folder names and the map from the first pass are therefore snapshots that may be out of date by
 * then. One notification at the end covers the whole run.
 */
#include "Core/PluginHost/PluginManager.h"

#include "Core/Data/AppDatabase.h"
#include "Core/Data/AppPaths.h"
#include "Core/Data/Notifications.h"
#include "Core/PluginHost/PluginMenuReader.h"
#include "Core/Plugins/PluginConfigCache.h"
#include "Core/Plugins/PluginFolder.h"
#include "Core/Plugins/PluginLocalization.h"
#include "Core/Plugins/PluginSettings.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Log.h"

#include <algorithm>

namespace {

/// The manifest of a folder that nobody has checked yet.
PluginMetadata manifestOf(const QString& folder)
{
    const auto metadata = PluginMetadata::loadFromDirectory(folder);
    // The id becomes the name of folders that are deleted later.
    if (!AppPaths::isFolderName(metadata.id))
        throw PluginMetadataError::invalidManifest("id");
    return metadata;
}

bool isHidden(const QString& name) { return name.startsWith('.'); }

/// The version from before an update, whose deletion has failed.
bool isBackup(const QString& name, const PluginMetadata& metadata)
{
    return name == metadata.id + ".backup";
}

QString listed(const QSet<QString>& ids)
{
    // A QSet has no fixed order; sorting makes the log lines of two runs comparable.
    QStringList sorted(ids.begin(), ids.end());
    sorted.sort();
    return '[' + sorted.join(", ") + ']';
}

QSet<QString> idsOf(const QList<Plugin>& plugins)
{
    QSet<QString> ids;
    for (const auto& plugin : plugins)
        ids.insert(plugin.id);
    return ids;
}

}

void PluginManager::syncWithFilesystem() { fullSyncWithFilesystem(); }

void PluginManager::fullSyncWithFilesystem()
{
    Log::info("[PluginManager] Syncing plugins with filesystem...");
    QList<Plugin> plugins;
    QStringList names;
    FoldersById folders;
    QStringList goneIds;
    bool hasMoved = false;
    {
        const auto turn = lock();
        // What a kill has left is dealt with before the rows are read, and backups are put back
        // before the directory is listed, so that both lists below show the state after these
        // repairs.
        settleInterruptedChanges();
        plugins = getInstalledPlugins();
        Log::info("[PluginManager] Found ", plugins.size(), " plugins in database");
        for (const auto& plugin : plugins)
            restoreBackup(plugin);
        try {
            // A directory that can't be read ends the synchronisation here, before any plugin can
            // count as gone.
            names = Files::list(pluginsDirectory);
        } catch (const FileError&) {
            throw makeError("Failed to read plugins directory");
        }
        Log::debug("[PluginManager] Plugins directory scanned");
        Log::info("[PluginManager] Found ", names.size(), " items in plugins directory");
        folders = foldersById(names);
        for (const auto& plugin : plugins) {
            // A folder that exists below our directory needs nothing. One that exists elsewhere is
            // exchanged for a folder of ours with the same id, if there is one, and otherwise left
            // as it is. One that is missing is looked for in the same way, and counts as gone only
            // when no folder declares its id. The slash matters: without it "/a/plugins-old/x"
            // would pass as being inside "/a/plugins".
            const bool isMissing = Files::isMissing(plugin.installPath);
            // Users copy their home folder, and keep the old one for a while.
            if (!isMissing && plugin.installPath.startsWith(pluginsDirectory + '/'))
                continue;
            if (followMovedFolder(plugin, folders))
                hasMoved = true;
            else if (isMissing)
                goneIds.append(plugin.id);
        }
        // When plugins count as lost, nothing is uninstalled in this run, not even a plugin whose
        // folder was deleted on purpose.
        if (noteLostPlugins())
            goneIds.clear();
    }
    const QSet<QString> folderIds(folders.keyBegin(), folders.keyEnd());
    Log::info("[PluginManager] Filesystem plugins: ", listed(folderIds));

    int uninstalled = 0;
    for (const auto& id : goneIds) {
        Log::warning("[PluginManager] Plugin directory deleted, uninstalling: ", id);
        // Time has passed without the lock, so uninstall checks again that the folder is missing.
        // If it has come back, the answer is false and the plugin isn't counted.
        if (!uninstall(id, Uninstallation::WhenFolderIsGone))
            continue;
        ++uninstalled;
        Log::info("[PluginManager] ✅ Uninstalled deleted plugin: ", id);
    }

    const auto databaseIds = idsOf(plugins);
    Log::info("[PluginManager] Database plugins: ", listed(databaseIds));
    Log::info("[PluginManager] New plugins to register: ", listed(folderIds - databaseIds));
    // Folders that are registered next have their menus parsed on the spot, so only the rows from
    // before need this.
    translateMenus();
    const int registered = registerNewFolders(names);
    Log::info("[PluginManager] DEBUG sync complete: ", registered, " registered, ", uninstalled,
        " uninstalled");
    if (registered > 0 || uninstalled > 0 || hasMoved)
        postPluginChanged(PluginNotification::sync);
}

bool PluginManager::noteLostPlugins() const
{
    const auto note = pluginsDirectory + ".lost";
    // A restore leaves an empty folder in the place of one that it lacks. A working copy that a
    // link leads to is the user's own affair.
    const auto isGone = [](const Plugin& plugin) {
        return !Files::isLink(plugin.installPath)
            && !Files::exists(plugin.installPath + "/plugin.json");
    };
    const auto isPlugin = [this](const QString& name) {
        return !isHidden(name) && Files::exists(pluginsDirectory + '/' + name + "/plugin.json");
    };
    // Plugins are lost when at least one is gone and either the note exists already or no visible
    // folder holds a plugin.json. With three rows and an empty directory the note is written.
    // After one of them is installed again, two are still gone and the note keeps them lost. If
    // one of three goes while the others stay and there is no note, it isn't lost but deleted.
    // Once none is gone, the note is discarded.
    const bool areLost = std::ranges::any_of(getInstalledPlugins(), isGone)
        && (Files::isTaken(note) || std::ranges::none_of(Files::list(pluginsDirectory), isPlugin));
    if (areLost) {
        Log::warning("[PluginManager] Plugin directories are lost");
        // The note has no contents, as only its existence is asked for. It lies beside the plugins
        // directory, so emptying that directory doesn't remove it.
        Files::replaceContents(note, {});
    } else {
        PluginFolder::discard(note);
    }
    return areLost;
}

PluginManager::FoldersById PluginManager::foldersById(const QStringList& names) const
{
    FoldersById folders;
    for (const auto& name : names) {
        if (isHidden(name))
            continue;
        const auto folder = pluginsDirectory + '/' + name;
        if (!Files::exists(folder + "/plugin.json")) {
            Log::debug("[PluginManager] No plugin.json in: ", name);
            continue;
        }
        try {
            const auto metadata = manifestOf(folder);
            // A backup declares the same id as the plugin, and could otherwise be entered as its
            // folder in place of the current version.
            if (isBackup(name, metadata))
                continue;
            // When two folders declare the same id, the one listed first wins: with "a" and "b"
            // both declaring "x", x leads to "a".
            if (!folders.contains(metadata.id))
                folders.insert(metadata.id, folder);
            Log::debug("[PluginManager] Found plugin in filesystem: ", metadata.id);
            if (PluginSettings::migrateSettings(folder, metadata.id))
                Log::info("[PluginManager] Migrated settings out of install dir: ", metadata.id);
        } catch (const AppError& error) {
            // A manifest that fails to load costs only its own folder. Its id is missing from the
            // map, so no row can be moved to it.
            Log::error("[PluginManager] Failed to load plugin.json from ", name, ": ", error);
        }
    }
    return folders;
}

bool PluginManager::followMovedFolder(const Plugin& plugin, const FoldersById& folders)
{
    const auto folder = folders.constFind(plugin.id);
    if (folder == folders.cend())
        return false;
    // The copy keeps everything else in the row, such as whether the plugin is enabled; only the
    // path changes.
    auto moved = plugin;
    moved.installPath = *folder;
    m_database.write([&](SQLite::Database& database) { moved.update(database); });
    // The cache goes by id, which is the same before and after the move, so it has to be told.
    PluginConfigCache::shared().invalidate(plugin.id);
    Log::info("[PluginManager] Plugin directory has moved: ", plugin.id);
    return true;
}

int PluginManager::registerNewFolders(const QStringList& names)
{
    const auto turn = lock();
    // Read again under this lock, as another process may have installed a plugin since the first
    // pass.
    const auto knownIds = idsOf(getInstalledPlugins());
    int registered = 0;
    for (const auto& name : names) {
        const auto folder = pluginsDirectory + '/' + name;
        // Loose files are passed over without a warning, and so is a name from the earlier listing
        // whose folder has vanished since.
        if (isHidden(name) || !Files::isFolder(folder))
            continue;
        if (!Files::exists(folder + "/plugin.json")) {
            Log::warning("[PluginManager] Skipping ", name, ": no plugin.json found");
            continue;
        }
        try {
            const auto metadata = manifestOf(folder);
            if (isBackup(name, metadata) || knownIds.contains(metadata.id))
                continue;
            registerFolder(metadata, folder);
            ++registered;
            Log::info("[PluginManager] ✅ Successfully registered: ", metadata.name);
        } catch (const std::exception& error) {
            Log::error("[PluginManager] Failed to register plugin from ", folder, ": ", error);
        }
    }
    return registered;
}

void PluginManager::registerFolder(const PluginMetadata& metadata, const QString& folder)
{
    Log::info("[PluginManager] Registering new plugin: ", metadata.id, " v", metadata.version);
    // Parsed first, so that menus that can't be read leave no plugin row behind. Only templates
    // are stored here; unlike a repair, this makes no menu items.
    const auto templates = PluginMenuReader::parseMenuTemplatesFromPluginJson(
        folder + "/plugin.json", metadata.id, folder);
    m_database.write([&](SQLite::Database& database) {
        Plugin(metadata, folder).insert(database);
        MenuTemplateManager::replacePluginTemplates(database, metadata.id, templates);
    });
    if (!templates.isEmpty())
        Log::info("[PluginManager] Inserted ", templates.size(),
            " menu templates for plugin: ", metadata.id);
}

void PluginManager::translateMenus()
{
    const auto turn = lock();
    bool hasChanged = false;
    for (const auto& plugin : getInstalledPlugins()) {
        try {
            // Plugins without translations are passed over before their templates are fetched or
            // their manifest is parsed.
            if (!PluginLocalization(plugin.installPath).isEmpty() && translateMenus(plugin))
                hasChanged = true;
        } catch (const std::exception& error) {
            Log::error("[PluginManager] Failed to translate menus of ", plugin.id, ": ", error);
        }
    }
    // Announced once for all plugins, and also when some of them have failed, since the others may
    // have been written.
    if (hasChanged)
        m_menus.notifyChange();
}

bool PluginManager::translateMenus(const Plugin& plugin)
{
    const auto stored = MenuTemplateManager(m_database).fetchPlugin(plugin.id);
    if (stored.isEmpty())
        return false;
    const auto translated = PluginMenuReader::parseMenuTemplatesFromPluginJson(
        plugin.installPath + "/plugin.json", plugin.id, plugin.installPath);
    QHash<QString, QString> titles;
    for (const auto& menuTemplate : translated)
        titles.insert(*menuTemplate->pluginMenuId, menuTemplate->title);
    // A stored template whose id is no longer in the manifest is compared with its own title and
    // so counts as current. If "open" is stored as "Öffnen" and now reads "Open", it isn't
    // current; if "old" has gone from the manifest, it is.
    const auto isCurrent = [&](const auto& menuTemplate) {
        return titles.value(*menuTemplate->pluginMenuId, menuTemplate->title)
            == menuTemplate->title;
    };
    if (std::ranges::all_of(stored, isCurrent))
        return false;
    m_database.write([&](SQLite::Database& database) {
        // The items are renamed while the stored templates are at hand, because the call gets the
        // old title in the template and the new one beside it. Whatever isn't current has an entry
        // in titles, so the look-up by index can't add an empty one.
        for (const auto& menuTemplate : stored) {
            if (!isCurrent(menuTemplate))
                MenuManager::renamePluginMenuItems(
                    database, *menuTemplate, titles[*menuTemplate->pluginMenuId]);
        }
        // All templates are exchanged, not just the renamed ones, so menus that the manifest has
        // gained or lost are brought up to date too.
        MenuTemplateManager::replacePluginTemplates(database, plugin.id, translated);
    });
    Log::info("[PluginManager] Translated the menus of ", plugin.id);
    return true;
}
