#include "Features/Preferences/CloudStorage.h"

#include "Core/Data/AppDatabase.h"
#include "Core/Data/AppPaths.h"
#include "Core/Data/IconLoader.h"
#include "Core/Data/Leftovers.h"
#include "Core/Data/Notifications.h"
#include "Core/Data/Preferences.h"
#include "Core/PluginHost/LuaPluginManager.h"
#include "Core/PluginHost/PluginManager.h"
#include "Core/Plugins/PluginConfigCache.h"
#include "Core/Plugins/PluginConsentManager.h"
#include "Core/Plugins/PluginFolder.h"
#include "Core/Plugins/PluginSignatureVerifier.h"
#include "Core/Plugins/TemporaryItem.h"
#include "Features/Preferences/ConfigurationReplacement.h"
#include "Platform/Base/Files/CloudFolder.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/ItemExchange.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Base/Session/UserDefaults.h"
#include "Platform/Base/Values/UniqueId.h"

#include <QFileInfo>

namespace {

constexpr qint64 secondsBetweenAutoBackups = 86400;
const QString autoBackupKey = QStringLiteral("TVLCloudAutoBackupEnabled");
const QString lastBackupKey = QStringLiteral("TVLCloudLastBackupAt");

QString nameOf(const QString& path) { return path.section('/', -1); }

QStringList localFolders()
{
    return { AppPaths::resourcesDirectory(), AppPaths::pluginsDirectory(),
        AppPaths::pluginDataDirectory() };
}

/// Holds a complete new backup until it has taken the place of the old one, and then the old one.
QString exchangeFolder(const QString& folder) { return folder + "/.exchange"; }

/// Also ends an exchange that was cut short. What only the backup aside holds, such as files of the
/// user's own, goes to the one in place.
void finishExchange(const QString& folder)
{
    const auto documents = folder + "/Documents";
    for (const auto& aside : { exchangeFolder(folder), exchangeFolder(folder) + ".old" }) {
        if (!Files::isTaken(aside))
            continue;
        // The log of an older database would spoil the new one.
        removeLeftover(aside + '/' + nameOf(AppDatabase::defaultDatabaseURL()) + "-wal");
        for (const auto& name : Files::list(aside)) {
            if (!Files::isTaken(documents + '/' + name))
                Files::move(aside + '/' + name, documents + '/' + name);
        }
        PluginFolder::discard(aside);
    }
}

/// The old backup stays whole until the new one is there, whatever happens.
void putInPlace(const QString& newBackup, const QString& folder)
{
    const auto aside = exchangeFolder(folder);
    Files::move(newBackup, aside);
    try {
        exchangeItems(aside, folder + "/Documents");
    } catch (const FileError&) {
        PluginFolder::discard(aside);
        throw;
    }
    finishExchange(folder);
}

/// The part of the cloud folder that belongs to this program.
QString containerIn(const QString& root) { return root + "/iCloud.net.brenlow.Tevolta.pro"; }

/// The same, ready for use.
QString containerFolderInCloud()
{
    const auto root = CloudFolder::shared().path();
    // Never made here: it would lie below the empty place of a disk that isn't connected.
    if (root.isEmpty() || !Files::isFolder(root))
        throw CloudStorageError(CloudStorageError::ContainerNotFound);
    const auto folder = containerIn(root);
    try {
        Files::makeFolder(folder, 0700);
        Files::makeFolder(folder + "/Documents", 0700);
        finishExchange(folder);
    } catch (const FileError& error) {
        Log::error("Failed to create iCloud Documents directory: ", error);
        throw CloudStorageError(CloudStorageError::ContainerNotFound);
    }
    return folder;
}

/// Others go on writing in it: a copy that misses a file begins anew.
void copyInUse(const QString& source, const QString& destination)
{
    constexpr int mostAttempts = 3;
    for (int attempt = 1;; ++attempt) {
        try {
            // The user may have moved the folder to another disk and left a link.
            return Files::copy(QFileInfo(source).canonicalFilePath(), destination);
        } catch (const FileError& error) {
            if (error.code() != FileError::NoSuchFileForReading || attempt == mostAttempts
                || !Files::exists(source))
                throw;
        }
    }
}

void reloadPlugins()
{
    try {
        PluginManager::shared().syncWithFilesystem();
    } catch (const std::exception& error) {
        Log::error("[CloudStorage] Plugin sync after restore failed: ", error);
    }
    // They are loaded anew, and open windows show them as they are now.
    PluginManager::postPluginChanged(PluginNotification::sync);
}

/// What was read of the old configuration.
void clearCaches()
{
    IconLoader::clearCache();
    PluginConfigCache::shared().invalidateAll();
    PluginConsentManager::shared().clearCache();
    // Folders keep their dates, so they would pass for those that were checked.
    PluginSignatureVerifier::shared().clearCache();
}

/// Everything that remembers the configuration looks at the new one.
void announceRestore()
{
    MainQueue::post([] { NotificationCenter::shared().post(Notifications::settingDidRestore); });
    DistributedNotificationCenter::shared().post(Notifications::settingDidChanged);
}

void restoreFrom(const QString& documents, const CloudTransfer& transfer)
{
    ConfigurationReplacement replacement;
    const auto database = AppDatabase::defaultDatabaseURL();
    QStringList missing;
    for (const auto& item : localFolders() + QStringList { database }) {
        const auto name = nameOf(item);
        if (!transfer.ensureDownloaded(documents + '/' + name, name)) {
            missing.append(name);
            continue;
        }
        copyInUse(documents + '/' + name, ConfigurationReplacement::incomingFolder() + '/' + name);
        Log::info("Downloaded ", name, " from iCloud to temp");
    }
    if (missing.contains(nameOf(database)))
        throw CloudStorageError(CloudStorageError::RestoreFailed,
            localized("云端没有可用的备份，请先在原来那台 Mac 上备份一次"));
    if (!missing.isEmpty())
        Log::info("[CloudStorage] Not present in iCloud, skipped: ", missing);
    replacement.check();

    try {
        // What they write when they end belongs to the old configuration.
        LuaPluginManager::shared().runWithoutPlugins([&] {
            replacement.run();
            clearCaches();
        });
    } catch (...) {
        LuaPluginManager::shared().reloadAllPluginsAsync();
        throw;
    }
    announceRestore();
    reloadPlugins();
    Log::info("Restore from iCloud completed successfully");
}

}

CloudStorage& CloudStorage::shared()
{
    static auto* storage = new CloudStorage;
    return *storage;
}

CloudStorage::CloudStorage(CloudTransfer::Times times)
    : m_times(times)
{
}

bool CloudStorage::isAvailable() const
{
    const auto& cloud = CloudFolder::shared();
    return MainQueue::isCurrent() ? cloud.isAvailable().value() : cloud.isThere();
}

bool CloudStorage::autoBackupEnabled() const
{
    const auto value = UserDefaults::standard().value(autoBackupKey);
    return value && value->boolean().value_or(false);
}

void CloudStorage::setAutoBackupEnabled(bool enabled)
{
    UserDefaults::standard().setValue(autoBackupKey, enabled);
}

std::optional<QDateTime> CloudStorage::lastBackupAt() const
{
    const auto value = UserDefaults::standard().value(lastBackupKey);
    return value ? value->date() : std::nullopt;
}

void CloudStorage::setLastBackupAt(const std::optional<QDateTime>& date)
{
    UserDefaults::standard().setValue(lastBackupKey, date ? Value(*date) : Value());
}

bool CloudStorage::holdsOthersBackup() const
{
    const auto database = containerIn(CloudFolder::shared().path()) + "/Documents/"
        + nameOf(AppDatabase::defaultDatabaseURL());
    return (!lastBackupAt() || Preferences::hasNoBackup.value()) && Files::exists(database);
}

bool CloudStorage::isAutoBackupDue() const
{
    if (holdsOthersBackup())
        return false;
    const auto last = lastBackupAt();
    // One from the future was made before the clock was set back, perhaps by years.
    return !last
        || std::abs(last->secsTo(QDateTime::currentDateTime())) >= secondsBetweenAutoBackups;
}

void CloudStorage::autoBackupIfNeeded(AutoBackup when)
{
    if (!autoBackupEnabled() || !isAvailable())
        return;
    if (when == AutoBackup::WhenDue && !isAutoBackupDue())
        return;
    if (m_autoBackupInFlight.exchange(true))
        return;
    backup(
        Upload::LeftToItself, [](const QString&) {},
        [this](const Outcome<void>& outcome) {
            m_autoBackupInFlight = false;
            if (outcome)
                Log::info("[CloudStorage] Auto backup staged");
            else
                Log::error("[CloudStorage] Auto backup failed: ", outcome.error());
        });
}

void CloudStorage::backup(Upload upload, const Progress& progress, const Completion& completion)
{
    run(CloudStorageError::BackupFailed, progress, completion,
        [this, upload, progress](const QString& folder, const CloudTransfer& transfer) {
            makeBackup(folder, upload, progress, transfer);
        });
}

void CloudStorage::restore(const Progress& progress, const Completion& completion)
{
    run(CloudStorageError::RestoreFailed, progress, completion,
        [this](const QString& folder, const CloudTransfer& transfer) {
            const auto documents = folder + "/Documents";
            restoreFrom(documents, transfer);
            // The backup is now one of these menus, and the next may replace it.
            const QFileInfo database(documents + '/' + nameOf(AppDatabase::defaultDatabaseURL()));
            setLastBackupAt(database.lastModified());
        });
}

void CloudStorage::run(CloudStorageError::Reason failure, const Progress& progress,
    const Completion& completion,
    const std::function<void(const QString&, const CloudTransfer&)>& work)
{
    if (!isAvailable())
        return completion(
            Outcome<void>::failure(CloudStorageError(CloudStorageError::Unavailable)));
    m_queue.post([this, failure, progress, completion, work] {
        const auto outcome = Outcome<void>::of([&] {
            const auto folder = containerFolderInCloud();
            try {
                work(folder,
                    CloudTransfer(
                        [progress](const QString& text) {
                            MainQueue::post([progress, text] { progress(text); });
                        },
                        m_times));
            } catch (const std::exception& error) {
                Log::error(failure == CloudStorageError::BackupFailed ? "Backup failed: "
                                                                      : "Restore failed: ",
                    error);
                if (dynamic_cast<const CloudStorageError*>(&error))
                    throw;
                throw CloudStorageError(failure, errorText(error));
            }
        });
        MainQueue::post([completion, outcome] { completion(outcome); });
    });
}

void CloudStorage::makeBackup(
    const QString& folder, Upload upload, const Progress& progress, const CloudTransfer& transfer)
{
    const TemporaryItem incoming(folder + "/.new");
    // What an interrupted backup has left.
    PluginFolder::discard(incoming.path);
    Files::makeFolder(incoming.path, 0700);

    const TemporaryItem staging(AppPaths::tmpDirectory() + '/' + uniqueId());
    Files::makeSingleFolder(staging.path);
    const auto databaseName = nameOf(AppDatabase::defaultDatabaseURL());
    const auto snapshot = staging.path + '/' + databaseName;
    if (Preferences::hasNoBackup.value())
        Preferences::hasNoBackup.setValue(false);
    AppDatabase::shared().writeSnapshot(snapshot);

    QStringList names;
    for (const auto& item : localFolders() + QStringList { snapshot }) {
        const auto name = nameOf(item);
        if (!Files::exists(item)) {
            Log::info("[CloudStorage] Skip absent local item: ", name);
            continue;
        }
        MainQueue::post([progress, text = localized("正在准备 %@", name)] { progress(text); });
        copyInUse(item, incoming.path + '/' + name);
        names.append(name);
        Log::info("Staged ", name, " to iCloud container");
    }
    putInPlace(incoming.path, folder);

    if (upload == Upload::Awaited) {
        for (const auto& name : names)
            transfer.waitForUpload(folder + "/Documents/" + name, name);
    }
    setLastBackupAt(QDateTime::currentDateTime());
    Log::info("Backup to iCloud completed successfully");
}
