#pragma once

#include "Core/Data/MenuManager.h"
#include "Core/Data/MenuTemplateManager.h"
#include "Core/PluginHost/FolderReplacement.h"
#include "Core/PluginHost/PackageManifest.h"
#include "Core/PluginHost/PluginUpdateChecker.h"
#include "Core/Plugins/Plugin.h"
#include "Core/Plugins/PluginMetadata.h"
#include "Platform/Base/Files/FileLock.h"
#include "Platform/Base/Queues/Rx.h"

#include <QMap>

class LuaPluginManager;
class PluginSignatureVerifier;

/// A package that declares more than the user has agreed to.
class PluginPermissionError : public AppError {
public:
    explicit PluginPermissionError(QStringList permissions);

    /// Those that nobody has agreed to.
    const QStringList permissions;
};

/// Installs, updates, switches, repairs and removes plugins, and keeps their rows in line with
/// their folders. What fails on the way leaves everything as it was, and so does a kill, be it that
/// the next synchronisation puts it right.
///
/// Most of this waits for files, and for plugins that may need the main thread to answer: it
/// belongs on a background queue. Update checks belong on the main thread.
class PluginManager {
public:
    static PluginManager& shared();
    PluginManager(AppDatabase& database, LuaPluginManager& host, PluginSignatureVerifier& verifier,
        PluginStoreService& store, Clock& clock);

    const QString pluginsDirectory;

    /// From a folder or a packed plugin. Given what the user has agreed to, it is refused when it
    /// is something else, with a PluginPermissionError when it declares other permissions.
    /// PluginManager+Install.cpp
    Plugin installPlugin(const QString& path, const std::optional<PackageManifest>& agreed = {});
    /// What the user has to agree to. Throws when nothing can be installed from there anyway.
    std::optional<PackageManifest> checkPackage(const QString& path) const;

    // PluginManager+Update.cpp
    void uninstallPlugin(const QString& id);
    /// The menu items stay as the user has arranged them. What was agreed to counts as in
    /// `installPlugin`.
    Plugin updatePlugin(
        const QString& id, const QString& path, const std::optional<PackageManifest>& agreed = {});

    // PluginManager+State.cpp
    /// Switching a plugin also switches all of its menu items.
    void enablePlugin(const QString& id);
    void disablePlugin(const QString& id);
    void setPluginEnabled(const QString& id, bool enabled);
    /// Answers the new state.
    bool togglePlugin(const QString& id);
    /// Makes the plugin's templates and menu items anew.
    void repairPluginMenuTemplates(const QString& id);
    QList<Plugin> getInstalledPlugins(bool enabledOnly = false) const;
    std::optional<Plugin> getPlugin(const QString& id) const;
    /// Reads the manifests again; menu items stay.
    void reloadAllPluginTemplates();

    /// Registers folders that have come and forgets plugins whose folder has gone, unless they are
    /// lost.
    /// PluginManager+Sync.cpp
    void syncWithFilesystem();
    void fullSyncWithFilesystem();
    /// When all folders have gone at once, their disk may be away: what the plugins have stored
    /// waits until they return or the user uninstalls them. The note of it holds while the user
    /// installs one after the other again, so it is made before the first. Needs the lock.
    bool noteLostPlugins() const;
    /// A plugin that has crashed the program right after its start would do so at every start, and
    /// nobody could reach the plugin manager. Before any plugin runs.
    /// PluginManager+Recovery.cpp
    void disableCrashedPlugin();

    // See PluginUpdateChecker.
    void checkForUpdates(bool force, PluginUpdateChecker::ListCompletion completion);
    void checkForUpdate(const QString& id, PluginUpdateChecker::EntryCompletion completion);
    std::optional<PluginUpdateInfo> cachedUpdate(const QString& id) const;
    void clearUpdateCache();

    /// Keeps every other process and thread from changing plugins. Held while rows are read,
    /// folders moved or deleted and rows written; never while a package is unpacked or copied, a
    /// plugin runs or something is posted.
    static FileLock lock();
    /// Deletes what a plugin has written while it was being uninstalled. Throws, and deletes
    /// nothing, when the database doesn't tell whether the plugin is installed again.
    static void removeDataOfUninstalled(const QString& id);

    static AppError makeError(const QString& message);
    /// Tells every process, then the observers inside this one before it returns. Those in other
    /// processes hear of it from the manager there.
    static void postPluginChanged(
        const QString& action, const std::optional<QString>& pluginId = std::nullopt);

private:
    using Templates = MenuTemplateManager::Templates;

    // These call `goOn` when the package has been read, before they change anything.
    Plugin install(const QString& path, const std::optional<PackageManifest>& agreed,
        const std::function<void()>& goOn);
    Plugin update(const QString& id, const QString& path,
        const std::optional<PackageManifest>& agreed, const std::function<void()>& goOn);
    Plugin installedPlugin(const QString& id) const;
    PluginMetadata validatePlugin(const QString& folder) const;
    /// The next synchronisation would take them for the user's own, and they could tell a signed
    /// plugin what to run or where to send something.
    void removeForeignSettings(const QString& folder) const;
    void refuseInstalled(const PluginMetadata& metadata, const QString& folder) const;
    static void refuseUnconfirmed(
        const PluginMetadata& metadata, const std::optional<PackageManifest>& agreed);
    static void createMenuInstancesFromTemplates(
        SQLite::Database& database, const Templates& templates, bool enabled);

    // What a kill may leave: PluginManager+Recovery.cpp
    /// Hidden folders carry the time of the change that they belong to. It has taken place when
    /// the row says the same.
    enum class OnTheWay { In, Out };
    QString hiddenPath(const Plugin& plugin, OnTheWay direction) const;
    FolderReplacement::Paths replacementPaths(const Plugin& plugin) const;
    /// Where the previous version waits while an update runs.
    QString backupPath(const Plugin& plugin) const;
    bool hasOtherPluginAt(const QString& path, const QString& id) const;
    void restoreBackup(const Plugin& plugin) const;
    void settleInterruptedChanges();
    void settle(const QString& hiddenName);
    /// Unless the plugin has been installed again since.
    void finishRemoval(const QString& id, const QString& hidden, bool isRemoved);
    void undoReplacement(
        const std::optional<Plugin>& installed, const QString& id, const QString& incoming) const;

    enum class Uninstallation { Always, WhenFolderIsGone };
    std::optional<Plugin> pluginToUninstall(const QString& id, Uninstallation when) const;
    /// Answers false when it wasn't due any more.
    bool uninstall(const QString& id, Uninstallation when);
    void remove(const Plugin& plugin);
    void deleteRows(const QString& id);
    static void deleteData(const QString& id);
    static void deleteDataFolder(const QString& id);

    void writeEnabled(const QString& id, bool enabled);
    void reloadTemplates(const Plugin& plugin);

    /// The folder of each plugin id that a manifest declares.
    using FoldersById = QMap<QString, QString>;
    FoldersById foldersById(const QStringList& names) const;
    bool followMovedFolder(const Plugin& plugin, const FoldersById& folders);
    void registerFolder(const PluginMetadata& metadata, const QString& folder);
    int registerNewFolders(const QStringList& names);
    /// The stored titles are in the language that the user had then.
    void translateMenus();
    bool translateMenus(const Plugin& plugin);

    AppDatabase& m_database;
    LuaPluginManager& m_host;
    PluginSignatureVerifier& m_verifier;
    MenuManager m_menus;
    PluginUpdateChecker m_updates;
    DisposeBag m_disposeBag;
};
