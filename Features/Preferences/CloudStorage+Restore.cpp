#include "Features/Preferences/CloudStorage.h"

#include "Core/Data/AppPaths.h"
#include "Core/Plugins/TemporaryItem.h"
#include "Features/Preferences/BackupContents.h"
#include "Features/Preferences/BackupRestore.h"
#include "Features/Preferences/ConfigurationDigest.h"
#include "Features/Preferences/ConfigurationReplacement.h"
#include "Features/Preferences/LastBackup.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Session/UserDefaults.h"
#include "Platform/Base/Values/UniqueId.h"

QList<CloudBackups::Backup> CloudStorage::restorableBackups() const
{
    auto backups = allBackups();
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
