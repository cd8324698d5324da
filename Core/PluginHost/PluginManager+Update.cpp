/*
 * Replaces installed plugins with newer packages and uninstalls them, keeping rows and folders in
 * step. Both paths do the slow part first without the lock: an update checks and parses the
 * package, an uninstallation lets the plugin end. Then they take the lock and read the row again,
 * since it may have changed meanwhile. Folders are moved in a way that can be undone until the
 * database write has succeeded; only then is anything deleted for good. Caches and observers are
 * told at the end.
 */
#include "Core/PluginHost/PluginManager.h"

#include "Core/Data/AppDatabase.h"
#include "Core/Data/AppPaths.h"
#include "Core/Data/Notifications.h"
#include "Core/Data/Sql.h"
#include "Core/PluginHost/LuaPluginManager.h"
#include "Core/PluginHost/PluginMenuReader.h"
#include "Core/PluginHost/PluginPackage.h"
#include "Core/Plugins/PluginConfigCache.h"
#include "Core/Plugins/PluginConsentManager.h"
#include "Core/Plugins/PluginFolder.h"
#include "Core/Plugins/PluginSettings.h"
#include "Core/Plugins/PluginSignatureVerifier.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"

namespace {

/// Its folder among ours. In a copied home folder the present one may still be that in the old
/// home, which stays as it is.
QString placeOf(const Plugin& plugin)
{
    const auto plugins = AppPaths::pluginsDirectory() + '/';
    // A path of ours is kept even when the folder isn't named after the id. For a plugin "x" at
    // "/old/plugins/x", with our directory at "/new/plugins", the answer is "/new/plugins/x".
    return plugin.installPath.startsWith(plugins) ? plugin.installPath : plugins + plugin.id;
}

void restore(FolderReplacement& replacement, const QString& pluginId, const QString& backup)
{
    // A failure to undo is logged and goes no further, so that the caller can rethrow the error
    // that stopped the update.
    try {
        replacement.undo();
        Log::info("[PluginManager] Backup restored successfully after update failure");
    } catch (const AppError& error) {
        Log::error("[PluginManager] CRITICAL: Failed to restore backup: ", error, ". Plugin ",
            pluginId, " may be in inconsistent state. Backup at: ", backup);
    }
}

}

Plugin PluginManager::updatePlugin(
    const QString& id, const QString& path, const std::optional<PackageManifest>& agreed)
{
    return PluginPackage::whileInReach(
        path, [=, this](const auto& goOn) { return update(id, path, agreed, goOn); });
}

Plugin PluginManager::update(const QString& id, const QString& path,
    const std::optional<PackageManifest>& agreed, const std::function<void()>& goOn)
{
    Log::info("[PluginManager] Updating plugin: ", id);
    auto installed = installedPlugin(id);
    PluginPackage package(path);
    const auto metadata = validatePlugin(package.folder());
    if (metadata.id != id)
        throw makeError(localized("这是另一个插件：「%@」，而不是「%@」。", metadata.id, id));
    refuseUnconfirmed(metadata, agreed);
    package.prepareFor(placeOf(installed));
    removeForeignSettings(package.folder());
    // True only when the installed version verifies and the new one doesn't; an update from
    // unsigned to unsigned, or to signed, changes nothing. It has to be found out now, while both
    // versions lie side by side.
    const bool losesSignature = m_verifier.verifyForLoading(installed.installPath).isValid()
        && !m_verifier.verifyForLoading(package.folder()).isValid();
    goOn();
    const auto templates = PluginMenuReader::parseMenuTemplatesFromPluginJson(
        package.folder() + "/plugin.json", id, package.folder());

    Plugin updated;
    {
        const auto turn = lock();
        // The plugin may have been switched, moved or uninstalled while the package was checked.
        // This takes its present state, and throws when it is gone.
        installed = installedPlugin(id);
        // Everything comes from the new manifest except what belongs to this installation: whether
        // it is enabled and when it was installed. The version in installed is still needed for
        // noteUpdate below.
        updated = Plugin(metadata, placeOf(installed));
        updated.enabled = installed.enabled;
        updated.installedAt = installed.installedAt;
        updated.updatedAt = currentTime();

        restoreBackup(installed);
        // This has to come before the new folder is in place. With one plugin back in an otherwise
        // empty directory, the others would look as if they had been deleted one by one, and the
        // next synchronisation would uninstall them.
        noteLostPlugins();
        // The hidden folders carry the time of the change, so updatedAt must be set before their
        // paths are made.
        const auto paths = replacementPaths(updated);
        FolderReplacement replacement(package.folder(), paths);
        try {
            m_database.write([&](SQLite::Database& database) {
                if (!updated.update(database))
                    throw makeError(localized("插件「%@」没有安装。", id));
                Plugin::noteUpdate(database, id, installed.version);
                MenuTemplateManager::replacePluginTemplates(database, id, templates);
                // Whoever let the signed one work as root has trusted its author.
                if (losesSignature)
                    MenuManager::askBeforePluginWorksAsRoot(database, id);
                // Last in the write, so that an error in the rows comes up before any folder has
                // moved, and an error in moving still makes the write fail.
                replacement.makeRoom();
            });
        } catch (const std::exception& error) {
            Log::error("[PluginManager] Database update failed, restoring backup: ", error);
            restore(replacement, id, paths.backup);
            throw;
        }
        // Reached only when the rows are written; until here the replacement can still be undone.
        replacement.finish();
    }
    if (!templates.isEmpty())
        Log::info("[PluginManager] Updated ", templates.size(), " menu templates for plugin: ", id);
    PluginConfigCache::shared().invalidate(id);
    // The items are the same, but their icons may have changed.
    m_menus.notifyChange();
    Log::info("[PluginManager] Plugin updated successfully: ", id, " to version ", updated.version);
    postPluginChanged(PluginNotification::update, id);
    return updated;
}

void PluginManager::uninstallPlugin(const QString& id) { uninstall(id, Uninstallation::Always); }

std::optional<Plugin> PluginManager::pluginToUninstall(const QString& id, Uninstallation when) const
{
    // A call from the user throws when the plugin isn't installed. A synchronisation gets nothing
    // instead, both when the row has gone and when something is at the path again.
    if (when == Uninstallation::Always)
        return installedPlugin(id);
    const auto plugin = getPlugin(id);
    return plugin && !Files::isTaken(plugin->installPath) ? plugin : std::nullopt;
}

bool PluginManager::uninstall(const QString& id, Uninstallation when)
{
    Log::info("[PluginManager] Uninstalling plugin: ", id);
    const auto plugin = pluginToUninstall(id, when);
    if (!plugin)
        return false;
    // The plugin has to be loaded to answer, so this comes before its environment goes. Its code
    // runs without the lock.
    m_host.callLifecycle(id, "onUninstall");
    // What it saves while it ends goes with its data folder.
    m_host.unloadPluginEnvironment(id);

    std::optional<Plugin> removed;
    std::exception_ptr failure;
    {
        const auto turn = lock();
        // Asked again under the lock, as the plugin may have been removed or its folder may have
        // come back while it was ending. An exception is kept rather than thrown, so that the lock
        // is released before the notification below.
        try {
            removed = pluginToUninstall(id, when);
            if (removed)
                remove(*removed);
        } catch (...) {
            removed.reset();
            failure = std::current_exception();
        }
    }
    if (!removed) {
        // It stays, so it has to run again.
        if (plugin->enabled)
            postPluginChanged(PluginNotification::enable, id);
        if (failure)
            std::rethrow_exception(failure);
        return false;
    }
    PluginConfigCache::shared().invalidate(id);
    Log::info("[PluginManager] Plugin uninstalled successfully: ", id);
    postPluginChanged(PluginNotification::uninstall, id);
    return true;
}

void PluginManager::remove(const Plugin& plugin)
{
    // A plugin that still runs from the old home loses its rows and data, but its folder there
    // isn't touched.
    const bool isOurs = placeOf(plugin) == plugin.installPath;
    // When the id in a manifest was changed, two plugins have the same folder.
    const bool hasFolder = isOurs && Files::isTaken(plugin.installPath)
        && !hasOtherPluginAt(plugin.installPath, plugin.id);
    const auto hidden = hiddenPath(plugin, OnTheWay::Out);
    // The folder is moved aside before the rows go, so that a failed write can be answered by
    // moving it back. When there is no folder to move, an empty one takes its place as the
    // reminder for the next start.
    if (hasFolder)
        Files::move(plugin.installPath, hidden);
    else
        Files::makeFolder(hidden);
    try {
        deleteRows(plugin.id);
    } catch (...) {
        if (hasFolder)
            Files::move(hidden, plugin.installPath);
        else
            PluginFolder::discard(hidden);
        throw;
    }
    if (hasFolder)
        Log::info("[PluginManager] Removed plugin directory: ", plugin.id);
    if (isOurs)
        PluginFolder::discard(backupPath(plugin));
    // Stored data can't be brought back, so it goes only after the rows have been deleted.
    deleteData(plugin.id);
    // To the last, as it reminds the next start of the rest.
    PluginFolder::discard(hidden);
}

void PluginManager::deleteRows(const QString& id)
{
    m_database.write([&](SQLite::Database& database) {
        Sql::execute(database, "DELETE FROM menu_templates WHERE plugin_id = ?", id);
        Log::info("[PluginManager] Deleted menu templates for plugin: ", id);
        MenuManager::deletePluginMenuItems(database, id);
        Log::info("[PluginManager] Deleted menu items for plugin: ", id);
        Plugin::remove(database, id);
        Log::info("[PluginManager] Deleted plugin record: ", id);
    });
    // After the write, so that what the user has agreed to survives when deleting the rows fails.
    PluginConsentManager::shared().revokeAll(id);
    m_menus.notifyChange();
}

void PluginManager::deleteData(const QString& id)
{
    // The rows are gone by now and nothing can be undone, so each step logs its own AppError and
    // lets the next one run.
    try {
        PluginSettings::removeSecrets(id);
    } catch (const AppError& error) {
        Log::error("[PluginManager] Failed to remove the passwords of ", id, ": ", error);
    }
    try {
        // Pages that have just closed go on writing for a moment. No plugin is called like this.
        const auto pages = AppPaths::pluginPagesDirectory(id);
        const auto old = pages + '~';
        // A remainder of an earlier attempt would be in the way of the move.
        PluginFolder::discard(old);
        if (Files::isTaken(pages)) {
            Files::move(pages, old);
            Files::remove(old);
        }
    } catch (const AppError& error) {
        Log::error("[PluginManager] Failed to remove what pages of ", id, " have kept: ", error);
    }
    deleteDataFolder(id);
}

void PluginManager::deleteDataFolder(const QString& id)
{
    if (!AppPaths::hasPluginData(id))
        return;
    try {
        PluginFolder::remove(AppPaths::pluginDataDirectory(id));
        Log::info("[PluginManager] Removed plugin data directory: ", id);
    } catch (const AppError& error) {
        Log::error("[PluginManager] Failed to remove plugin data directory ", id, ": ", error);
    }
}

void PluginManager::removeDataOfUninstalled(const QString& id)
{
    // Held over both the look-up and the deletion. Otherwise the plugin could be installed in
    // between and lose the data folder it has just begun to use.
    const auto turn = lock();
    const auto plugin = AppDatabase::shared().read(
        [&](SQLite::Database& database) { return Plugin::find(database, id); });
    // A restore, too, takes plugins away. Their passwords are in no backup, and stay for users who
    // go back.
    if (!plugin)
        deleteDataFolder(id);
}
