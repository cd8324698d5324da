#include "Features/Preferences/CloudStorage.h"

#include "Core/Data/AppPaths.h"
#include "Core/Plugins/TemporaryItem.h"
#include "Features/Preferences/BackupContents.h"
#include "Features/Preferences/BackupRestore.h"
#include "Features/Preferences/ConfigurationDigest.h"
#include "Features/Preferences/ConfigurationReplacement.h"
#include "Features/Preferences/LastBackup.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Session/UserDefaults.h"
#include "Platform/Base/Values/UniqueId.h"

namespace {

/// The restore has succeeded, whatever fails here.
void note(const std::function<void(LastBackup& last, const QString& restored)>& change)
{
    try {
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
    auto backups = allBackups();
    backups.removeIf([](const CloudBackups::Backup& backup) { return !backup.hasMenus; });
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
    for (const auto& backup : restorableBackups()) {
        if (identity.isEmpty() || backup.identity == identity)
            return backupsInCloud().wholeFolder(backup);
    }
    if (!identity.isEmpty())
        throw CloudStorageError(CloudStorageError::Replaced);
    return backupsInCloud().documents();
}

void CloudStorage::restore(const Progress& progress, const RestoreCompletion& completion,
    Missing missing, const QString& identity)
{
    const auto leftOutLinks = std::make_shared<QString>();
    run(
        CloudStorageError::RestoreFailed, progress,
        [=](const Outcome<void>& outcome) {
            completion(outcome ? Outcome(*leftOutLinks) : Outcome<QString>(outcome.error()));
        },
        [=, this](const QString& folder, const CloudTransfer& transfer) {
            const auto replaced = replacedConfiguration();
            if (replaced && replaced->identity == identity)
                restoreReplaced(folder, transfer);
            // What it has replaced would be lost: users who want that back may forget to choose it.
            else if (!isPresent(identity))
                *leftOutLinks = restoreFromCloud(folder, transfer, missing, identity);
        });
}

QString CloudStorage::restoreFromCloud(
    const QString& folder, const CloudTransfer& transfer, Missing missing, const QString& identity)
{
    const TemporaryItem collected(AppPaths::tmpDirectory() + '/' + uniqueId());
    Files::makeSingleFolder(collected.path);
    collectBackup(placeOf(identity), transfer, collected.path);
    const auto present = backupsInCloud().identities();
    transfer.leaveCloud();
    const auto [date, leftOutLinks] = restoreBackup(collected.path, identity, missing);
    note([&](LastBackup& last, const QString& restored) {
        last.configuration
            = last.part.isEmpty() ? configurationDigest(BackupContents::localFolders()) : restored;
        last.folder = folder;
        last.forerunner = present.first() == last.identity ? QString() : present.first();
        last.noteGone(present);
        // Whoever has only a part wants the rest.
        if (last.isRestored)
            last.restored = restored;
    });
    setLastBackupAt(date);
    if (date)
        UserDefaults::standard().setValue(lastCheckKey, QDateTime::currentDateTime());
    return leftOutLinks;
}

void CloudStorage::restoreReplaced(const QString& folder, const CloudTransfer& transfer)
{
    transfer.leaveCloud();
    bringBackReplaced();
    note([&](LastBackup& last, const QString& restored) {
        last.folder = folder;
        last.restored = restored;
    });
    beginAnew();
}
