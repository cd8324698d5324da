#include "Features/Preferences/CloudStorage.h"

#include "Core/Data/AppDatabase.h"
#include "Core/Data/AppPaths.h"
#include "Core/Data/DatabaseErrors.h"
#include "Core/Data/Preferences.h"
#include "Core/PluginHost/PluginManager.h"
#include "Core/Plugins/PluginConfigCache.h"
#include "Core/Plugins/PluginFolder.h"
#include "Core/Plugins/PluginSettings.h"
#include "Core/Plugins/TemporaryItem.h"
#include "Features/Preferences/BackupContents.h"
#include "Features/Preferences/ConfigurationDigest.h"
#include "Features/Preferences/DatabasesInUse.h"
#include "Features/Preferences/LastBackup.h"
#include "Platform/Base/Files/CloudFolder.h"
#include "Platform/Base/Files/DiskWait.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/RunningCopies.h"
#include "Platform/Base/Files/StandardFolders.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/LeavableWork.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Base/Session/UserDefaults.h"
#include "Platform/Base/Values/UniqueId.h"

#include <algorithm>
#include <QDir>
#include <QFileInfo>
#include <sys/stat.h>
#include <unistd.h>

namespace {

QString nameOf(const QString& path) { return path.section('/', -1); }

const QString containerName = QStringLiteral("/iCloud.net.brenlow.Tevolta.pro");

/// For a user of this computer who can't use the one that another user has made there.
QString ownContainerIn(const QString& root)
{
    return root + containerName + '-' + BackupMaker::own().account;
}

/// All of these that this user can read.
QStringList partsIn(const QString& root)
{
    const auto name = nameOf(containerName);
    QStringList parts;
    for (const auto& part :
        QDir(root).entryList({ name, name + "-*" }, QDir::Dirs | QDir::Readable | QDir::NoSymLinks))
        parts.append(root + '/' + part);
    return parts;
}

/// The part of the cloud folder that belongs to this program. Its name tells people little, so some
/// rename it, or copy it under another name to a stick, and pick that or the folder of the backup.
QString containerIn(const QString& root)
{
    // On a disk with owners, it may be that of the same name on another computer.
    if (const auto own = ownContainerIn(root); Files::isTaken(own) && !CloudBackups(own).isClosed())
        return own;
    const auto container = root + containerName;
    if (Files::isTaken(container))
        return container;
    for (const auto& folder : { root, root.section('/', 0, -2) }) {
        if (CloudBackups(folder).isInUse())
            return folder;
    }
    // The account may have another name where only its own part comes from.
    return partsIn(root).value(0, container);
}

/// People who look for their backup also pick the folder in which it lies.
QString rootOf(const QString& picked)
{
    const auto container = (picked + '/').indexOf(containerName + '/');
    return container < 0 ? picked : picked.left(container);
}

/// Databases are written only on this computer, also those for the cloud folder.
QString folderOf(const AppError& error)
{
    const auto* fileError = dynamic_cast<const FileError*>(&error);
    if (fileError)
        return QFileInfo(fileError->path).path();
    return error.domain() == "SQLite" ? AppPaths::container() : QString();
}

/// A file may lie deep in the data of a plugin, where its name alone leads nobody. A full disk may
/// be that of the cloud folder or the other one.
QString textWithPlace(const std::exception& error)
{
    const auto* appError = dynamic_cast<const AppError*>(&error);
    auto folder = appError ? folderOf(*appError) : QString();
    if (folder.isEmpty())
        return errorText(error);
    // What was made only for this has gone again. A stick that was pulled out still has its name.
    while (folder.contains('/') && folder != CloudFolder::shared().path() && !Files::exists(folder))
        folder = folder.section('/', 0, -2);
    return errorText(error) + '\n' + localized("位置：%@", abbreviatingWithTilde(folder));
}

/// Others who use the cloud folder could lead a backup to the user's own documents, whose place it
/// would take.
void refuseWayElsewhere(const QString& folder, CloudStorageError::Reason failure)
{
    if (Files::isLink(folder) && !QDir(folder).isEmpty() && !CloudBackups(folder).isInUse())
        throw CloudStorageError(failure,
            localized(
                "「%@"
                "」是一个链接，它指向的文件夹里有别的内容。请删除这个链接，或选择另一个文件夹。",
                nameOf(folder)));
}

/// Whose backups they are that this account may not use. Empty when it isn't because of that.
QString textOfOwner(const QString& folder)
{
    const QFileInfo container(folder);
    return container.exists() && container.ownerId() != getuid()
        ? localized("这个文件夹中的备份属于用户「%@」。请选择另一个文件夹。", container.owner())
        : QString();
}

/// The program's part of the cloud folder, ready for use. Without links, so that it has one name.
/// A restore doesn't write there, and needs it only for what lies in it.
QString containerFolderInCloud(CloudStorageError::Reason failure)
{
    const auto& cloud = CloudFolder::shared();
    // Never made here: it would lie below the empty place of a disk that isn't connected.
    if (!cloud.isThere())
        throw CloudStorageError(CloudStorageError::ContainerNotFound);
    auto folder = containerIn(cloud.path());
    if (failure == CloudStorageError::BackupFailed && CloudBackups(folder).isClosed())
        folder = ownContainerIn(cloud.path());
    refuseWayElsewhere(folder, failure);
    try {
        CloudBackups(folder).prepare();
    } catch (const FileError& error) {
        Log::error("Failed to create iCloud Documents directory: ", error);
        if (failure == CloudStorageError::RestoreFailed)
            return folder;
        const bool isReadOnly = error.code() == FileError::WriteNoPermission
            || error.code() == FileError::WriteVolumeReadOnly;
        if (const auto text = textOfOwner(folder);
            isReadOnly && cloud.canWrite() && !text.isEmpty())
            throw CloudStorageError(failure, text);
        if (isReadOnly)
            throw CloudStorageError(CloudStorageError::ReadOnly);
        throw CloudStorageError(failure, textWithPlace(error));
    }
    return QFileInfo(folder).canonicalFilePath();
}

/// Earlier versions, and restored backups of theirs, leave them among the other settings of plugins
/// until somebody reads these.
void takePasswordsOut()
{
    for (const auto& plugin : PluginManager::shared().getInstalledPlugins()) {
        const auto config = PluginConfigCache::shared().config(plugin.id);
        if (!config || config->secretSettings().isEmpty())
            continue;
        try {
            plugin.settings().loadAll();
        } catch (const AppError& error) {
            Log::error("[CloudStorage] Can't read the settings of ", plugin.id, ": ", error);
        }
    }
}

/// The backup would lack them, and soon no earlier one would hold them either.
void requirePlugins()
{
    const auto pluginsStay = PluginManager::lock();
    const auto& plugins = PluginManager::shared();
    if (plugins.noteLostPlugins())
        throw AppError("CloudStorage", 1,
            localized(
                "文件夹「%@」里缺少已安装的插件。它们可能在没有连接的磁盘上。如果不再需要它们，"
                "请在插件管理器中卸载。",
                abbreviatingWithTilde(plugins.pluginsDirectory)));
}

struct NewBackup {
    QStringList names;
    BackupRecord record;
    QString identity;
};

/// That of this computer's last backup in the folder, if nothing has changed since: those who have
/// restored it go on knowing it.
QString identityToKeep(const QList<CloudBackups::Backup>& present, const QString& configuration)
{
    const auto last = LastBackup::stored();
    const bool isThere = std::ranges::any_of(present, [&](const CloudBackups::Backup& backup) {
        return backup.identity == last.identity && !backup.maker.isForeign();
    });
    return isThere && last.own.contains(last.identity) && last.configuration == configuration
        ? last.identity
        : QString();
}

/// Many sticks make a program of each file.
BackupRecord::Items withLocalPermissions(BackupRecord::Items items)
{
    for (auto item = items.begin(); item != items.end(); ++item) {
        const auto file = Files::attributes(AppPaths::container() + '/' + item.key());
        if (file && file->type == FileAttributes::Type::File)
            item->isExecutable = (file->permissions & S_IXUSR) != 0;
    }
    return items;
}

/// Copies all that belongs to a backup into the folder, the database by way of this computer.
NewBackup collect(const QString& staging, const QString& folder, const QDateTime& order,
    QString identity, const CloudStorage::Progress& progress, const CloudTransfer& transfer)
{
    const auto databaseName = BackupContents::databaseName();
    const auto snapshot = staging + '/' + databaseName;
    AppDatabase::shared().writeSnapshot(snapshot);

    // Sticks refuse some files until these have other names.
    const bool needNames = BackupContents::needPortableNames();
    const auto copies = needNames ? staging + "/copies" : folder;
    if (needNames)
        Files::makeSingleFolder(copies);

    QStringList names;
    const auto stage = [&](const QString& item, const QString& destination) {
        transfer.requireWaiter();
        const auto name = nameOf(item);
        if (!Files::isTaken(item)) {
            Log::info("[CloudStorage] Skip absent local item: ", name);
            return;
        }
        MainQueue::post([progress, text = localized("正在准备 %@", name)] { progress(text); });
        BackupContents::copyWithParts(item, destination + '/' + name);
        names.append(name);
        Log::info("Staged ", name, " to iCloud container");
    };
    for (const auto& item : BackupContents::localFolders()) {
        stage(item, copies);
        copyDatabasesInUse(item, copies + '/' + nameOf(item));
    }
    // The record reads them.
    transfer.waitForUpload(copies, names);
    // The copies may already hold a change that was made meanwhile.
    if (!identity.isEmpty()
        && LastBackup::stored().configuration
            != configurationDigest(BackupContents::localFolders()))
        identity.clear();
    const auto maker = BackupMaker::own();
    const BackupRecord record { maker.computer, QDateTime::currentDateTime(),
        withLocalPermissions(
            BackupRecord::itemsIn(copies, names, BackupRecord::Unreadable::Refused)),
        order, identity, placesOfUser(), maker.origin };
    BackupContents::givePortableNames(copies, record.items);
    if (needNames) {
        try {
            for (const auto& name : names)
                BackupContents::copyItem(copies + '/' + name, folder + '/' + name);
        } catch (const FileError& error) {
            // Who has to rename a file looks for the original.
            if (!error.path.startsWith(copies))
                throw;
            throw FileError(FileError::Code(error.code()), error.systemError,
                AppPaths::container() + error.path.mid(copies.size()));
        }
    }
    record.store(snapshot);
    stage(snapshot, folder);

    return { names, record, BackupContents(staging).identity() };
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

void CloudStorage::changeFolder(const QString& path)
{
    CloudFolder::shared().pick(rootOf(path));
    setLastBackupAt(std::nullopt);
    m_queue.post([this] {
        // One to the folder before may have ended meanwhile.
        setLastBackupAt(std::nullopt);
        try {
            const auto last = LastBackup::stored();
            for (const auto& backup : restorableBackups()) {
                if (backup.identity == last.identity || last.own.contains(backup.identity)) {
                    setLastBackupAt(backup.date);
                    break;
                }
            }
        } catch (const std::exception& error) {
            Log::warning("[CloudStorage] The cloud folder can't be read: ", error);
        }
        // Also beside backups of another user, which can't be read.
        autoBackupIfNeeded(AutoBackup::WhenDue);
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
    for (const auto& key : { lastCheckKey, obstacleKey, lateFailureKey })
        UserDefaults::standard().setValue(key, {});
}

bool CloudStorage::hasChanges() const
{
    const auto last = LastBackup::stored();
    return !last.configuration.isEmpty()
        && last.configuration != digestForRestore(BackupContents::localFolders());
}

bool CloudStorage::isPresent(const QString& identity) const
{
    const auto last = LastBackup::stored();
    return !identity.isEmpty() && last.identity == identity && !last.configuration.isEmpty()
        && !hasChanges();
}

bool CloudStorage::isUnchangedByUser(const QString& identity) const
{
    const auto last = LastBackup::stored();
    return !identity.isEmpty() && last.identity == identity
        && last.configuration.startsWith(digestForRestore(BackupContents::foldersOfUser()));
}

bool CloudStorage::isRestoreRegretted(const CloudBackups::Backup& newest) const
{
    constexpr qint64 longest = 3600;
    const auto last = LastBackup::stored();
    // One that has come since is wanted itself.
    return last.seen.contains(newest.identity)
        && std::abs(last.restoredAt.secsTo(QDateTime::currentDateTime())) < longest
        && last.restored == digestForRestore(BackupContents::foldersOfUser());
}

std::vector<CloudBackups> CloudStorage::readableParts()
{
    const auto root = CloudFolder::shared().path();
    auto parts = partsIn(root);
    // Of a single one the user reads why they can't use it.
    const auto own = containerIn(root);
    if (parts.isEmpty() || QFileInfo(own).isReadable())
        parts.prepend(own);
    parts.removeDuplicates();
    return std::vector<CloudBackups>(parts.begin(), parts.end());
}

CloudStorage::Backups CloudStorage::look(Backups (CloudBackups::*where)() const) const
{
    const auto read = [where] {
        try {
            Backups found;
            for (const auto& part : readableParts()) {
                for (const auto& backup : (part.*where)()) {
                    if (std::ranges::find(found, backup.identity, &CloudBackups::Backup::identity)
                        == found.end())
                        found.append(backup);
                }
            }
            return found;
        } catch (const FileError& error) {
            const auto text = textOfOwner(containerIn(CloudFolder::shared().path()));
            if (error.code() != FileError::ReadNoPermission || text.isEmpty())
                throw;
            throw AppError("CloudStorage", 1, text);
        }
    };
    const auto backups = std::make_shared<LeavableWork>()->outcome(m_times.limit, read);
    if (!backups)
        throw CloudStorageError(CloudStorageError::NotAnswering);
    return backups->value();
}

bool CloudStorage::isLastBackupGone() const
{
    const auto last = LastBackup::stored();
    if (last.identity.isEmpty())
        return false;
    QStringList shown { last.identity };
    // Whoever returns to an earlier folder is told of the one that was made there.
    if (lastBackupAt() != last.madeAt)
        shown += last.own;
    const auto look = [shown] {
        const auto parts = readableParts();
        const auto isInCloud = [&](const QString& backup) {
            return std::ranges::any_of(
                parts, [&](const CloudBackups& part) { return part.has(backup); });
        };
        return std::ranges::none_of(shown, isInCloud) && CloudFolder::shared().isThere();
    };
    const auto isGone = std::make_shared<LeavableWork>()->outcome(m_times.limit, look);
    // A new one may have taken its place meanwhile.
    return isGone && isGone->value() && LastBackup::stored().identity == last.identity;
}

bool CloudStorage::isLastBackupRestored() const
{
    const auto last = LastBackup::stored();
    return !last.identity.isEmpty() && !last.own.contains(last.identity)
        && lastBackupAt() == last.madeAt;
}

void CloudStorage::backup(Upload upload, const Progress& progress, const Completion& completion)
{
    run(CloudStorageError::BackupFailed, progress, completion,
        [=, this](const QString& folder, const CloudTransfer& transfer) {
            makeBackup(folder, upload, progress, transfer);
        });
}

void CloudStorage::run(CloudStorageError::Reason failure, const Progress& progress,
    const Completion& completion,
    const std::function<void(const QString&, const CloudTransfer&)>& work,
    const std::function<void()>& checkFirst)
{
    if (!isAvailable())
        return completion(
            Outcome<void>::failure(CloudStorageError(CloudStorageError::Unavailable)));
    m_queue.post([=, this] {
        const auto outcome = outcomeOf([=, this](LeavableWork& leavable) {
            attempt(failure, checkFirst);
            const auto folder = containerFolderInCloud(failure);
            attempt(failure, [&] {
                work(folder,
                    CloudTransfer(
                        [progress](const QString& text) {
                            MainQueue::post([progress, text] { progress(text); });
                        },
                        m_times, leavable));
            });
        });
        MainQueue::post([completion, outcome] { completion(outcome); });
    });
}

void CloudStorage::attempt(CloudStorageError::Reason failure, const std::function<void()>& work)
{
    try {
        translatingErrors(work);
    } catch (const std::exception& error) {
        Log::error(
            failure == CloudStorageError::BackupFailed ? "Backup failed: " : "Restore failed: ",
            error);
        if (dynamic_cast<const CloudStorageError*>(&error))
            throw;
        throw CloudStorageError(failure, textWithPlace(error));
    }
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

void CloudStorage::makeBackup(
    const QString& folder, Upload upload, const Progress& progress, const CloudTransfer& transfer)
{
    if (!CloudFolder::shared().canWrite())
        throw CloudStorageError(CloudStorageError::ReadOnly);
    takePasswordsOut();
    // Before the copies: what changes meanwhile is for the next backup.
    const auto configuration = configurationDigest(BackupContents::localFolders());
    requirePlugins();

    const CloudBackups backups(folder);
    const TemporaryItem incoming(backups.incomingFolder());
    // What an interrupted backup has left.
    PluginFolder::discard(incoming.path);
    // One in each of its two places.
    backups.makeRoom(2 * BackupContents::localSize());
    incoming.make([](const QString& path) { Files::makeFolder(path, 0700); }, folder);

    const TemporaryItem staging(AppPaths::tmpDirectory() + '/' + uniqueId());
    staging.make(Files::makeSingleFolder);
    const auto present = backups.all();
    const auto order = present.isEmpty() ? QDateTime() : present.first().order.addMSecs(1);
    const auto backup = collect(staging.path, incoming.path, order,
        identityToKeep(present, configuration), progress, transfer);
    // It is read again, for its second place.
    transfer.waitForUpload(incoming.path, backup.names);
    {
        const auto turn = backups.takeTurn(m_times.limit);
        transfer.requireWaiter();
        auto last = LastBackup::stored();
        last.own.removeOne(backup.identity);
        const auto old = last.own;
        // A kill must not leave one that nobody has made.
        last.own.append(backup.identity);
        last.store();
        const auto replaced = backups.replace(old, backup.identity);
        waitForDisk(folder);
        transfer.requireWaiter();
        const auto isReplaced = [&](const QString& other) { return replaced.contains(other); };
        last.own.removeIf(isReplaced);
        last.seen.removeIf(isReplaced);
        last.seen.append(backup.identity);
        last.seen.removeDuplicates();
        last.identity = backup.identity;
        last.configuration = configuration;
        last.madeAt = backup.record.date;
        last.part.clear();
        last.store();
    }

    if (upload == Upload::Awaited)
        transfer.waitForUpload(backups.documents(), backup.names);
    transfer.requireWaiter();
    setLastBackupAt(backup.record.date);
    Log::info("Backup to iCloud completed successfully");
}
