#pragma once

#include "Core/Data/MenuManager.h"
#include "Core/Data/MenuTemplateManager.h"
#include "Core/PluginHost/PluginUpdateChecker.h"
#include "Core/Plugins/Plugin.h"
#include "Core/Plugins/PluginMetadata.h"
#include "Platform/Base/Files/FileLock.h"

#include <QMap>

class LuaPluginManager;
class PluginSignatureVerifier;

/// Installs, updates, switches, repairs and removes plugins, and keeps their rows in line with
/// their folders. What fails on the way leaves everything as it was.
///
/// Most of this waits for files, and for plugins that may need the main thread to answer: it
/// belongs on a background queue. Update checks belong on the main thread.
class PluginManager {
public:
    static PluginManager& shared();
    PluginManager(AppDatabase& database, LuaPluginManager& host, PluginSignatureVerifier& verifier,
        PluginStoreService& store, Clock& clock);

    const QString pluginsDirectory;

    /// From a folder or a packed plugin. PluginManager+Install.cpp
    Plugin installPlugin(const QString& path);

    // PluginManager+Update.cpp
    void uninstallPlugin(const QString& id);
    /// The menu items stay as the user has arranged them.
    Plugin updatePlugin(const QString& id, const QString& path);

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

    /// Registers folders that have come and forgets plugins whose folder has gone.
    /// PluginManager+Sync.cpp
    void syncWithFilesystem();
    void fullSyncWithFilesystem();

    // See PluginUpdateChecker.
    void checkForUpdates(bool force, PluginUpdateChecker::ListCompletion completion);
    void checkForUpdate(const QString& id, PluginUpdateChecker::EntryCompletion completion);
    std::optional<PluginUpdateInfo> cachedUpdate(const QString& id) const;
    void clearUpdateCache();

    static AppError makeError(const QString& message);
    /// Tells every process, then the observers inside this one before it returns.
    static void postPluginChanged(
        const QString& action, const std::optional<QString>& pluginId = std::nullopt);

private:
    using Templates = MenuTemplateManager::Templates;

    /// Keeps every other process and thread from changing plugins. Held while rows are read,
    /// folders moved or deleted and rows written; never while a package is unpacked or copied, a
    /// plugin runs or something is posted.
    FileLock lock() const;

    Plugin installedPlugin(const QString& id) const;
    PluginMetadata validatePlugin(const QString& folder) const;
    void refuseInstalled(const PluginMetadata& metadata, const QString& folder) const;
    /// An entry that the plugin had before keeps its id, by which its menu items find it.
    static void replaceTemplates(
        SQLite::Database& database, const QString& pluginId, const Templates& templates);
    void createMenuInstancesFromTemplates(const Templates& templates, bool enabled);

    /// Where the previous version waits while an update runs.
    QString backupPath(const Plugin& plugin) const;
    bool hasOtherPluginAt(const QString& path, const QString& id) const;
    void restoreBackup(const Plugin& plugin) const;

    enum class Uninstallation { Always, WhenFolderIsGone };
    std::optional<Plugin> pluginToUninstall(const QString& id, Uninstallation when) const;
    /// Answers false when it wasn't due any more.
    bool uninstall(const QString& id, Uninstallation when);
    void deleteRows(const QString& id);
    void deleteFolders(const Plugin& plugin) const;

    void writeEnabled(const QString& id, bool enabled);
    void reloadTemplates(const Plugin& plugin);

    /// The folder of each plugin id that a manifest declares.
    using FoldersById = QMap<QString, QString>;
    FoldersById foldersById(const QStringList& names) const;
    bool followMovedFolder(const Plugin& plugin, const FoldersById& folders);
    void registerFolder(const PluginMetadata& metadata, const QString& folder);
    int registerNewFolders(const QStringList& names);

    AppDatabase& m_database;
    LuaPluginManager& m_host;
    PluginSignatureVerifier& m_verifier;
    MenuManager m_menus;
    MenuTemplateManager m_templates;
    PluginUpdateChecker m_updates;
};
