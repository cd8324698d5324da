#include "Features/Preferences/CloudStorage.h"

#include "Core/Data/AppPaths.h"
#include "Core/Data/DatabaseErrors.h"
#include "Features/Preferences/BackupContents.h"
#include "Features/Preferences/ConfigurationDigest.h"
#include "Features/Preferences/LastBackup.h"
#include "Platform/Base/Files/CloudFolder.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/RunningCopies.h"
#include "Platform/Base/Files/StandardFolders.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Base/Session/UserDefaults.h"

#include <algorithm>
#include <QDir>
#include <QFileInfo>

namespace {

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
                folder.section('/', -1)));
}

/// The program's part of the cloud folder, ready for use. Without links, so that it has one name.
/// A restore doesn't write there, and needs it only for what lies in it.
QString preparedPart(CloudStorageError::Reason failure)
{
    const auto& cloud = CloudFolder::shared();
    // Never made here: it would lie below the empty place of a disk that isn't connected.
    if (!cloud.isThere())
        throw CloudStorageError(CloudStorageError::ContainerNotFound);
    const CloudParts parts;
    const auto folder
        = failure == CloudStorageError::BackupFailed ? parts.ownForBackup() : parts.own();
    refuseWayElsewhere(folder, failure);
    try {
        CloudBackups(folder).prepare();
    } catch (const FileError& error) {
        Log::error("Failed to create iCloud Documents directory: ", error);
        if (failure == CloudStorageError::RestoreFailed)
            return folder;
        const bool isReadOnly = error.code() == FileError::WriteNoPermission
            || error.code() == FileError::WriteVolumeReadOnly;
        if (const auto text = CloudParts::textOfOwner(folder);
            isReadOnly && cloud.canWrite() && !text.isEmpty())
            throw CloudStorageError(failure, text);
        if (isReadOnly)
            throw CloudStorageError(CloudStorageError::ReadOnly);
        throw CloudStorageError(failure, textWithPlace(error));
    }
    return QFileInfo(folder).canonicalFilePath();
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
    CloudFolder::shared().pick(CloudParts::cloudFolderFor(path));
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

bool CloudStorage::isLastBackupGone() const
{
    const auto last = LastBackup::stored();
    QStringList shown { last.identity };
    // Whoever returns to an earlier folder is told of the one that was made there.
    if (lastBackupAt() != last.madeAt)
        shown += last.own;
    // Of one that was restored in part.
    shown.removeAll(QString());
    if (shown.isEmpty())
        return false;
    const auto look = [shown] {
        const auto isInCloud = [](const QString& backup) { return CloudParts().has(backup); };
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
            const auto folder = preparedPart(failure);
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
