#include "Features/Preferences/CloudStorage.h"

#include "Core/Data/AppDatabase.h"
#include "Core/Data/AppPaths.h"
#include "Core/Data/Preferences.h"
#include "Core/Plugins/PluginFolder.h"
#include "Core/Plugins/TemporaryItem.h"
#include "Core/UI/NotificationReplies.h"
#include "Features/Preferences/BackupContents.h"
#include "Features/Preferences/BackupRestore.h"
#include "Features/Preferences/ConfigurationDigest.h"
#include "Features/Preferences/ConfigurationReplacement.h"
#include "Features/Preferences/DatabasesInUse.h"
#include "Features/Preferences/LastBackup.h"
#include "Platform/Base/Files/CloudFolder.h"
#include "Platform/Base/Files/FileLock.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/RunningCopies.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/GlobalQueue.h"
#include "Platform/Base/Queues/LeavableWork.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Base/Session/SystemInformation.h"
#include "Platform/Base/Session/UserDefaults.h"
#include "Platform/Base/Values/UniqueId.h"

namespace {

constexpr qint64 secondsBetweenAutoBackups = 86400;
const QString autoBackupKey = QStringLiteral("TVLCloudAutoBackupEnabled");
const QString lastBackupKey = QStringLiteral("TVLCloudLastBackupAt");
const QString lastCheckKey = QStringLiteral("TVLCloudLastCheckAt");
const QString obstacleKey = QStringLiteral("TVLCloudAutoBackupObstacle");

QString nameOf(const QString& path) { return path.section('/', -1); }

/// Keeps the other computers from exchanging the backup, unless the share knows no locks or one of
/// them has stopped in the middle.
std::optional<FileLock> takeTurn(const QString& folder, std::chrono::milliseconds limit)
{
    try {
        return FileLock(folder + "/.lock", limit);
    } catch (const FileError& error) {
        Log::warning("[CloudStorage] Working without a lock: ", error);
        return std::nullopt;
    }
}

/// The part of the cloud folder that belongs to this program.
QString containerIn(const QString& root) { return root + "/iCloud.net.brenlow.Tevolta.pro"; }

/// People who look for their backup also pick the folder in which it lies.
QString rootOf(const QString& picked)
{
    const auto container = (picked + '/').indexOf(containerIn({}) + '/');
    return container < 0 ? picked : picked.left(container);
}

/// The same, ready for use.
QString containerFolderInCloud()
{
    const auto& cloud = CloudFolder::shared();
    // Never made here: it would lie below the empty place of a disk that isn't connected.
    if (!cloud.isThere())
        throw CloudStorageError(CloudStorageError::ContainerNotFound);
    const auto folder = containerIn(cloud.path());
    try {
        CloudBackups(folder).prepare();
    } catch (const FileError& error) {
        Log::error("Failed to create iCloud Documents directory: ", error);
        const bool isReadOnly = error.code() == FileError::WriteNoPermission
            || error.code() == FileError::WriteVolumeReadOnly;
        throw CloudStorageError(
            isReadOnly ? CloudStorageError::ReadOnly : CloudStorageError::ContainerNotFound);
    }
    return folder;
}

CloudBackups backupsInCloud() { return CloudBackups(containerIn(CloudFolder::shared().path())); }

/// What the work finds in the cloud folder. Throws when that doesn't answer.
template <class Work> auto found(std::chrono::milliseconds limit, Work work)
{
    const auto outcome = std::make_shared<LeavableWork>()->outcome(limit, std::move(work));
    if (!outcome)
        throw CloudStorageError(CloudStorageError::NotAnswering);
    return outcome->value();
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

void CloudStorage::changeFolder(const QString& path)
{
    for (const auto& key : { lastBackupKey, lastCheckKey, obstacleKey })
        UserDefaults::standard().setValue(key, {});
    CloudFolder::shared().pick(rootOf(path));
    m_queue.post([this] {
        try {
            const auto backups = found(m_times.limit, [] { return backupsInCloud().all(); });
            const auto own
                = std::ranges::find_if(backups, std::bind_front(&CloudStorage::isOwn, this));
            if (own != backups.end())
                setLastBackupAt(own->date);
            autoBackupIfNeeded(AutoBackup::WhenDue);
        } catch (const std::exception& error) {
            Log::warning("[CloudStorage] The new cloud folder can't be read: ", error);
        }
    });
}

std::optional<QDateTime> CloudStorage::lastBackupAt() const
{
    const auto value = UserDefaults::standard().value(lastBackupKey);
    return value ? value->date() : std::nullopt;
}

std::optional<QDateTime> CloudStorage::lastCheckAt() const
{
    const auto value = UserDefaults::standard().value(lastCheckKey);
    return value ? value->date() : lastBackupAt();
}

void CloudStorage::setLastBackupAt(const std::optional<QDateTime>& date)
{
    UserDefaults::standard().setValue(lastBackupKey, date ? Value(*date) : Value());
    UserDefaults::standard().setValue(lastCheckKey, {});
    if (!date) {
        LastBackup::forget();
        UserDefaults::standard().setValue(obstacleKey, {});
    }
}

bool CloudStorage::hasChanges() const
{
    const auto last = LastBackup::stored();
    return !last.configuration.isEmpty()
        && last.configuration != configurationDigest(BackupContents::localFolders());
}

bool CloudStorage::isPresent(const QString& identity) const
{
    const auto last = LastBackup::stored();
    return !identity.isEmpty() && last.identity == identity && !last.configuration.isEmpty()
        && !hasChanges();
}

bool CloudStorage::isOwn(const CloudBackups::Backup& backup) const
{
    if (Preferences::hasNoBackup.value())
        return false;
    const auto last = LastBackup::stored();
    // An earlier version has noted only that it made one.
    return last.identities.isEmpty() && last.identity.isEmpty()
        ? lastBackupAt().has_value() && BackupContents(backup.folder).isOfEarlierVersion()
        : last.identities.contains(backup.identity);
}

QStringList CloudStorage::ownAmong(const QList<CloudBackups::Backup>& backups) const
{
    QStringList own;
    for (const auto& backup : backups) {
        if (isOwn(backup))
            own.append(backup.identity);
    }
    return own;
}

std::optional<CloudStorage::OthersBackups> CloudStorage::othersBackups() const
{
    OthersBackups others;
    for (const auto& backup : found(m_times.limit, [] { return backupsInCloud().all(); })) {
        if (isOwn(backup))
            continue;
        others.identities.append(backup.identity);
        others.texts.append(localized(
            "云端文件夹里是另一份备份：%@。", LastBackup::describe(backup.computer, backup.date)));
    }
    return others.identities.isEmpty() ? std::nullopt : std::optional(others);
}

QList<CloudBackups::Backup> CloudStorage::restorableBackups() const
{
    auto backups = found(m_times.limit, [] { return backupsInCloud().all(); });
    backups.removeIf([](const CloudBackups::Backup& backup) { return !backup.hasDatabase; });
    return backups;
}

std::optional<CloudBackups::Backup> CloudStorage::replacedConfiguration() const
{
    const auto folder = ConfigurationReplacement::replacedFolder();
    const BackupContents contents(folder);
    if (contents.identity().isEmpty())
        return std::nullopt;
    return CloudBackups::Backup { contents.identity(), folder, {}, contents.date(), true };
}

QString CloudStorage::placeOf(const QString& identity) const
{
    if (const auto replaced = replacedConfiguration(); replaced && replaced->identity == identity)
        return replaced->folder;
    for (const auto& backup : restorableBackups()) {
        if (identity.isEmpty() || backup.identity == identity)
            return backupsInCloud().wholeFolder(backup);
    }
    if (!identity.isEmpty())
        throw CloudStorageError(CloudStorageError::Replaced);
    return backupsInCloud().documents();
}

std::optional<QString> CloudStorage::lastBackupText() const
{
    const auto date = lastBackupAt();
    const auto last = LastBackup::stored();
    if (!date || last.identities.isEmpty())
        return std::nullopt;
    return localized(
        "这台电脑上次备份或恢复的是：%@。", LastBackup::describe(last.computer, *date));
}

std::optional<QString> CloudStorage::autoBackupObstacle() const
{
    const auto obstacle = UserDefaults::standard().value(obstacleKey);
    return obstacle ? obstacle->text() : std::nullopt;
}

void CloudStorage::remember(const LastBackup& last)
{
    last.store();
    UserDefaults::standard().setValue(obstacleKey, {});
}

void CloudStorage::refuseOthersBackups(const QStringList& replaceable) const
{
    const auto others = othersBackups();
    const auto isReplaceable
        = [&](const QString& identity) { return replaceable.contains(identity); };
    if (others && !std::ranges::all_of(others->identities, isReplaceable))
        throw CloudStorageError(CloudStorageError::OthersBackup, others->texts.join('\n'));
}

void CloudStorage::waitForUser(const QString& obstacle)
{
    const bool isKnown = autoBackupObstacle().has_value();
    UserDefaults::standard().setValue(obstacleKey, obstacle);
    if (isKnown)
        return;
    // The desktop's notification service may take its time.
    GlobalQueue::post([obstacle] {
        NotificationReplies::shared().show(localized("自动备份正在等您决定"),
            obstacle + '\n' + localized("请在「设置 → 数据」中备份或恢复。"));
    });
}

bool CloudStorage::isAutoBackupDue() const
{
    const auto last = lastCheckAt();
    // One from the future was made before the clock was set back, perhaps by years.
    return !last
        || std::abs(last->secsTo(QDateTime::currentDateTime())) >= secondsBetweenAutoBackups;
}

void CloudStorage::autoBackupIfNeeded(AutoBackup when, const QStringList& replaceable)
{
    if (!autoBackupEnabled() || !isAvailable())
        return;
    if (when == AutoBackup::WhenDue && !isAutoBackupDue())
        return;
    if (m_autoBackupInFlight.exchange(true))
        return;
    const Progress progress = [](const QString&) {};
    run(
        CloudStorageError::BackupFailed, progress,
        [this](const Outcome<void>& outcome) {
            m_autoBackupInFlight = false;
            try {
                outcome.value();
                Log::info("[CloudStorage] Auto backup staged");
            } catch (const CloudStorageError& error) {
                Log::error("[CloudStorage] Auto backup failed: ", error);
                if (error.reason == CloudStorageError::OthersBackup)
                    waitForUser(error.text());
            }
        },
        [=, this](const QString& folder, const CloudTransfer& transfer) {
            if (replaceable.isEmpty() && isBackedUp(folder))
                keepBackup(folder);
            else if (replaceable.isEmpty() && isOutdatedCopy())
                noteCheck();
            else
                makeBackup(folder, Upload::LeftToItself, progress, transfer, replaceable);
        });
}

bool CloudStorage::isBackedUp(const QString& folder) const
{
    const CloudBackups backups(folder);
    const auto last = LastBackup::stored();
    return !last.configuration.isEmpty() && !hasChanges() && backups.isWhole(last.identity)
        && std::ranges::all_of(backups.all(), std::bind_front(&CloudStorage::isOwn, this));
}

/// Does this computer have only what it got from another one, of which there is a new backup now?
bool CloudStorage::isOutdatedCopy() const
{
    return isPresent(LastBackup::stored().restored) && othersBackups();
}

/// Older ones of this computer go, as they would with a new one.
void CloudStorage::keepBackup(const QString& folder)
{
    const auto last = LastBackup::stored();
    {
        const auto turn = takeTurn(folder, m_times.limit);
        CloudBackups(folder).keep(last.identity, last.identities);
    }
    remember(last);
    noteCheck();
}

void CloudStorage::noteCheck()
{
    UserDefaults::standard().setValue(obstacleKey, {});
    UserDefaults::standard().setValue(lastCheckKey, QDateTime::currentDateTime());
    Log::info("[CloudStorage] Nothing has changed since the last backup");
}

void CloudStorage::backup(Upload upload, const Progress& progress, const Completion& completion,
    const QStringList& replaceable)
{
    run(CloudStorageError::BackupFailed, progress, completion,
        [=, this](const QString& folder, const CloudTransfer& transfer) {
            makeBackup(folder, upload, progress, transfer, replaceable);
        });
}

void CloudStorage::restore(const Progress& progress, const Completion& completion, Missing missing,
    const QString& identity)
{
    run(CloudStorageError::RestoreFailed, progress, completion,
        [=, this](const QString& folder, const CloudTransfer& transfer) {
            restoreFrom(folder, transfer, missing, identity);
        });
}

void CloudStorage::restoreFrom(
    const QString& folder, const CloudTransfer& transfer, Missing missing, const QString& identity)
{
    // What it has replaced would be lost: users who want that back may forget to choose it.
    if (isPresent(identity))
        return;
    // With a part of a backup this computer must not replace the whole.
    if (missing == Missing::LeftOut)
        setLastBackupAt(std::nullopt);
    const auto last = LastBackup::stored();
    const auto place = placeOf(identity);
    const bool isFromHere = place == ConfigurationReplacement::replacedFolder();
    auto backups = CloudBackups(folder).all();
    // Later ones may hold what was restored in between, and the others stay this computer's.
    if (isFromHere)
        backups.removeIf([date = BackupContents(place).date()](
                             const CloudBackups::Backup& backup) { return backup.date > date; });
    auto own = ownAmong(backups);
    own.removeAll(last.restored);
    const TemporaryItem collected(AppPaths::tmpDirectory() + '/' + uniqueId());
    Files::makeSingleFolder(collected.path);
    collectBackup(place, transfer, collected.path);
    transfer.leaveCloud();
    // After a kill in the middle nobody knows whether the menus still come from that one.
    LastBackup { own, last.computer, last.identity, last.configuration }.store();
    std::optional<RestoredBackup> backup;
    try {
        // What the replaced configuration lacks was missing before, too.
        backup = restoreBackup(collected.path, identity, isFromHere ? Missing::LeftOut : missing);
    } catch (...) {
        last.store();
        throw;
    }
    // No backup holds it.
    if (isFromHere) {
        setLastBackupAt(std::nullopt);
        LastBackup { own, last.computer }.store();
        return autoBackupIfNeeded(AutoBackup::WhenDue);
    }
    if (!backup)
        return;
    // The backup is now one of these menus, and the next may replace it.
    remember({ own + QStringList { backup->identity }, backup->computer, backup->identity,
        configurationDigest(BackupContents::localFolders()),
        own.contains(backup->identity) ? QString() : backup->identity });
    setLastBackupAt(backup->date);
    UserDefaults::standard().setValue(lastCheckKey, QDateTime::currentDateTime());
}

void CloudStorage::run(CloudStorageError::Reason failure, const Progress& progress,
    const Completion& completion,
    const std::function<void(const QString&, const CloudTransfer&)>& work)
{
    if (!isAvailable())
        return completion(
            Outcome<void>::failure(CloudStorageError(CloudStorageError::Unavailable)));
    m_queue.post([=, this] {
        const auto outcome = outcomeOf([=, this](LeavableWork& attempt) {
            const auto folder = containerFolderInCloud();
            try {
                work(folder,
                    CloudTransfer(
                        [progress](const QString& text) {
                            MainQueue::post([progress, text] { progress(text); });
                        },
                        m_times, attempt));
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

Outcome<void> CloudStorage::outcomeOf(const std::function<void(LeavableWork&)>& work)
{
    const auto place = CloudFolder::shared().path();
    // What was left behind there may go on at any moment.
    if (m_leftBehind.value(place).expired()) {
        const auto attempt = std::make_shared<LeavableWork>();
        const auto outcome = attempt->outcome(m_times.limit, [work, &attempt = *attempt] {
            // Whoever quits meanwhile is asked, and nothing half-done stays.
            const RunningCopies::Entry running;
            work(attempt);
        });
        if (outcome)
            return *outcome;
        m_leftBehind.insert(place, attempt);
    }
    Log::error("[CloudStorage] No answer from ", place);
    return Outcome<void>::failure(CloudStorageError(CloudStorageError::NotAnswering));
}

void CloudStorage::makeBackup(const QString& folder, Upload upload, const Progress& progress,
    const CloudTransfer& transfer, const QStringList& replaceable)
{
    if (!CloudFolder::shared().canWrite())
        throw CloudStorageError(CloudStorageError::ReadOnly);
    refuseOthersBackups(replaceable);
    // Before the copies: what changes meanwhile is for the next backup.
    const auto configuration = configurationDigest(BackupContents::localFolders());

    const CloudBackups backups(folder);
    const TemporaryItem incoming(backups.incomingFolder());
    // What an interrupted backup has left.
    PluginFolder::discard(incoming.path);
    Files::makeFolder(incoming.path, 0700);

    const TemporaryItem staging(AppPaths::tmpDirectory() + '/' + uniqueId());
    Files::makeSingleFolder(staging.path);
    const auto databaseName = nameOf(AppDatabase::defaultDatabaseURL());
    const auto snapshot = staging.path + '/' + databaseName;
    AppDatabase::shared().writeSnapshot(snapshot);

    QStringList names;
    const auto stage = [&](const QString& item) {
        transfer.requireWaiter();
        const auto name = nameOf(item);
        if (!Files::exists(item)) {
            Log::info("[CloudStorage] Skip absent local item: ", name);
            return;
        }
        MainQueue::post([progress, text = localized("正在准备 %@", name)] { progress(text); });
        BackupContents::copyItem(item, incoming.path + '/' + name);
        names.append(name);
        Log::info("Staged ", name, " to iCloud container");
    };
    for (const auto& item : BackupContents::localFolders()) {
        stage(item);
        copyDatabasesInUse(item, incoming.path + '/' + nameOf(item));
    }
    const BackupRecord record { SystemInformation::hostName(), QDateTime::currentDateTime(),
        BackupRecord::itemsIn(incoming.path, names) };
    record.store(snapshot);
    stage(snapshot);

    const auto identity = BackupContents::identityOf(Files::contents(snapshot));
    {
        const auto turn = takeTurn(folder, m_times.limit);
        // Another one may have arrived meanwhile.
        refuseOthersBackups(replaceable);
        const auto own = ownAmong(backups.all());
        transfer.requireWaiter();
        auto last = LastBackup::stored();
        last.identities = own + QStringList { identity };
        last.store();
        const auto identities = backups.replace(own + replaceable, identity);
        transfer.requireWaiter();
        remember({ identities, record.computer, identity, configuration });
    }
    if (Preferences::hasNoBackup.value())
        Preferences::hasNoBackup.setValue(false);

    if (upload == Upload::Awaited) {
        for (const auto& name : names)
            transfer.waitForUpload(backups.documents() + '/' + name, name);
    }
    transfer.requireWaiter();
    setLastBackupAt(record.date);
    Log::info("Backup to iCloud completed successfully");
}
