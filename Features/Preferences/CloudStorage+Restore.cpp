/*
 * Lists the configurations that this computer can go back to and puts one of them in place. A
 * restore takes one of three ways: a configuration kept on this computer is brought back, one that
 * is present already is just reported as such, and otherwise a backup is collected from the cloud
 * folder into a temporary one and restored from there. This runs on the storage's serial queue,
 * and the outcome is posted to the main queue. What is needed from the cloud folder is read before
 * the transfer leaves it, and LastBackup is updated after the local files have changed.
 */
#include "Features/Preferences/CloudStorage.h"

#include "Core/Data/AppPaths.h"
#include "Core/Plugins/TemporaryItem.h"
#include "Features/Preferences/BackupContents.h"
#include "Features/Preferences/BackupRestore.h"
#include "Features/Preferences/ConfigurationDigest.h"
#include "Features/Preferences/LastBackup.h"
#include "Features/Preferences/ReplacedConfigurations.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/RunningCopies.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Base/Session/UserDefaults.h"
#include "Platform/Base/Values/UniqueId.h"

#include <algorithm>

namespace {

/// Nobody is led to them unasked, nor when they name theirs like the user's own.
void putThoseOfOthersLast(QList<CloudBackups::Backup>& backups)
{
    std::ranges::stable_partition(
        backups, [](const CloudBackups::Backup& backup) { return backup.otherUser.isEmpty(); });
}

/// The restore has succeeded, whatever fails here.
void note(const std::function<void(LastBackup& last, const QString& restored)>& change)
{
    try {
        // Stored only after the change is complete: if the digest can't be made, the old record
        // stays whole.
        auto last = LastBackup::stored();
        change(last, configurationDigest(BackupContents::foldersOfUser()));
        last.store();
    } catch (const std::exception& error) {
        Log::warning("[CloudStorage] The restored configuration is not noted: ", error);
    }
}

}

QList<CloudBackups::Backup> CloudStorage::restorableBackups() const
{
    auto backups = look(&CloudParts::all);
    backups.removeIf([](const CloudBackups::Backup& backup) { return !backup.hasMenus; });
    // Has to come before the partition, which keeps this order within both groups: own backups of
    // order 5 and 7 and another user's of order 9 end as 7, 5, 9.
    std::ranges::stable_sort(backups, std::greater(), &CloudBackups::Backup::order);
    putThoseOfOthersLast(backups);
    return backups;
}

QStringList CloudStorage::restorableIdentities() const
{
    QStringList identities;
    for (const auto& backup : restorableBackups())
        identities.append(backup.identity);
    return identities;
}

void CloudStorage::requireReadableBackups() const
{
    // Goes through the unfiltered list, since restorableBackups() drops a backup without menus
    // before its disk failure could be seen.
    for (const auto& backup : look(&CloudParts::all)) {
        if (backup.diskFailure)
            std::rethrow_exception(backup.diskFailure);
    }
    if (const auto text = textOfHidden(); !text.isEmpty())
        throw AppError("CloudStorage", 1, text);
}

QList<CloudBackups::Backup> CloudStorage::earlierBackups() const
{
    auto backups = look(&CloudParts::earlier);
    // Cheap for most entries: isPresent() compares identities first, and makes a digest of the
    // local folders only for a match.
    backups.removeIf(
        [this](const CloudBackups::Backup& backup) { return isPresent(backup.identity); });
    std::ranges::stable_sort(backups, std::greater(), &CloudBackups::Backup::date);
    return backups;
}

QList<CloudBackups::Backup> CloudStorage::replacedConfigurations() const
{
    QList<CloudBackups::Backup> replaced;
    for (const auto& folder : ReplacedConfigurations::folders()) {
        const BackupContents contents(folder);
        if (contents.hasMenus())
            replaced.append({ contents.identity(), folder, {}, contents.date(), true });
    }
    return replaced;
}

QString CloudStorage::placeOf(const QString& identity) const
{
    auto backups = restorableBackups();
    if (!identity.isEmpty())
        backups += earlierBackups();
    // Needed again, because the earlier ones were appended behind those of other users. Own A,
    // other B, own C, other D become A, C, B, D.
    putThoseOfOthersLast(backups);
    for (const auto& backup : backups) {
        // Without an identity the first entry wins: the user's newest, or another user's if there
        // is no own one.
        if (identity.isEmpty() || backup.identity == identity)
            return CloudParts().fullestFolder(backup);
    }
    if (!identity.isEmpty())
        throw CloudStorageError(CloudStorageError::Replaced);
    return CloudParts().documents();
}

void CloudStorage::restore(const Progress& progress, const RestoreCompletion& completion,
    Missing missing, const QString& identity)
{
    // Without an identity there is nothing local to look for, so that case goes on to run(), which
    // reports the missing folder.
    if (!isAvailable() && !identity.isEmpty())
        return restoreWithoutCloud(completion, identity);
    // Shared, because work that got no answer in time may go on after the completion was called,
    // and still writes here.
    const auto restored = std::make_shared<Restored>();
    run(
        CloudStorageError::RestoreFailed, progress,
        [=, this](const Outcome<void>& outcome) {
            completion(outcome ? Outcome(*restored) : Outcome<Restored>(outcome.error()));
            // A backup made after a partial restore would lack what is still missing here.
            if (outcome && !restored->isPart && !restored->wasPresent)
                autoBackupIfNeeded(AutoBackup::Now);
        },
        [=, this](const QString&, const CloudTransfer& transfer) {
            const auto replaced = placeOfReplaced(identity);
            if (!replaced.isEmpty())
                *restored = restoreReplaced(transfer, replaced);
            else if (isPresent(identity))
                restored->wasPresent = true;
            else
                *restored = restoreFromCloud(transfer, missing, identity);
        });
}

CloudStorage::Restored CloudStorage::restoreFromCloud(
    const CloudTransfer& transfer, Missing missing, const QString& identity)
{
    const TemporaryItem collected(AppPaths::tmpDirectory() + '/' + uniqueId());
    collected.make(Files::makeSingleFolder);
    const auto place = placeOf(identity);
    const BackupContents backup(place);
    const auto otherUser = backup.otherUser();
    ReplacedConfigurations::makeRoom(backup.size());
    collectBackup(place, transfer, collected.path);
    // Still reads the cloud folder, so it has to come before leaveCloud().
    const auto present = restorableIdentities();
    transfer.leaveCloud();
    // Asked before the restore and its note can change the record that this depends on.
    const bool wasRestored = isLastBackupRestored();
    const auto restored = restoreBackup(collected.path, identity, missing, otherUser);
    note([&](LastBackup& last, const QString& digest) {
        // hasChanges() compares all local folders with this, while the digest passed in covers
        // only those of the user.
        last.configuration = configurationDigest(BackupContents::localFolders());
        // Whoever has only a part wants the rest.
        if (!restored.isPart)
            last.noteRestore(digest, present);
    });
    if (!restored.isPart) {
        // isLastBackupRestored() expects this date to equal madeAt, so it is read after the note.
        // The call also clears the last check, and noteCheck() has to follow it.
        setLastBackupAt(LastBackup::stored().madeAt);
        noteCheck();
    } else if (wasRestored) {
        // The date of what was here before would pass for that of a backup of this computer.
        UserDefaults::standard().setValue(lastBackupKey, {});
    }
    return restored;
}

QString CloudStorage::placeOfReplaced(const QString& identity) const
{
    const auto replaced = replacedConfigurations();
    const auto wanted = std::ranges::find(replaced, identity, &CloudBackups::Backup::identity);
    return wanted == replaced.end() ? QString() : wanted->folder;
}

CloudStorage::Restored CloudStorage::restoreReplaced(
    const CloudTransfer& transfer, const QString& replaced)
{
    // What was seen last stands in when the cloud folder fails or doesn't answer, since a
    // configuration kept here can be restored without it.
    auto present = LastBackup::stored().seen;
    try {
        present = restorableIdentities();
    } catch (const std::exception& error) {
        Log::warning("[CloudStorage] The cloud folder can't be read: ", error);
    }
    transfer.leaveCloud();
    return goBackTo(replaced, present);
}

// Gets the list from its callers, as one of them has no cloud folder to ask.
CloudStorage::Restored CloudStorage::goBackTo(const QString& replaced, const QStringList& present)
{
    const auto restored = bringBackReplaced(replaced);
    note([&](LastBackup& last, const QString& digest) { last.noteRestore(digest, present); });
    setLastBackupAt(LastBackup::stored().madeAt);
    return restored;
}

// Does without run(), which would end at once as unavailable, but keeps its rules: the same queue,
// errors logged and translated by attempt(), and the completion on the main queue.
void CloudStorage::restoreWithoutCloud(const RestoreCompletion& completion, const QString& identity)
{
    m_queue.post([=, this] {
        const auto outcome = Outcome<Restored>::of([&] {
            const RunningCopies::Entry running;
            Restored restored;
            attempt(CloudStorageError::RestoreFailed, [&] {
                const auto replaced = placeOfReplaced(identity);
                // The identity may belong to a backup in the cloud folder, which can't be reached
                // now.
                if (replaced.isEmpty())
                    throw CloudStorageError(CloudStorageError::Unavailable);
                restored = goBackTo(replaced, LastBackup::stored().seen);
            });
            return restored;
        });
        MainQueue::post([completion, outcome] { completion(outcome); });
    });
}
