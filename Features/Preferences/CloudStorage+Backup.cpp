#include "Features/Preferences/CloudStorage.h"

#include "Core/Data/AppDatabase.h"
#include "Core/Data/AppPaths.h"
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
#include "Platform/Base/Files/StandardFolders.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Base/Values/UniqueId.h"

#include <algorithm>
#include <sys/stat.h>

namespace {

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
        const auto name = item.section('/', -1);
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
        copyDatabasesInUse(item, copies + '/' + item.section('/', -1));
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

void CloudStorage::backup(Upload upload, const Progress& progress, const Completion& completion)
{
    run(CloudStorageError::BackupFailed, progress, completion,
        [=, this](const QString& folder, const CloudTransfer& transfer) {
            makeBackup(folder, upload, progress, transfer);
        });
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
