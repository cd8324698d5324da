#include "Features/Preferences/CloudBackups.h"

#include "Core/Data/Leftovers.h"
#include "Features/Preferences/BackupContents.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Log.h"

#include <algorithm>

namespace {

/// Sync programs may leave the folders of a backup that has gone. Throws when one of them can't be
/// read: a share that fails for a moment would look empty.
bool hasFiles(const QString& path)
{
    if (Files::requiredAttributes(path).type != FileAttributes::Type::Folder)
        return true;
    return std::ranges::any_of(
        Files::list(path), [&](const QString& name) { return hasFiles(path + '/' + name); });
}

void removeEmpty(const QString& folder)
{
    QStringList kept;
    for (const auto& name : Files::list(folder)) {
        const auto path = folder + '/' + name;
        if (hasFiles(path))
            kept.append(path);
    }
    removeLeftovers(folder, kept);
}

/// A sync program may have brought a part of it.
bool isUsable(const BackupContents& backup, const QString& name)
{
    return backup.hasMenus() && backup.identity() == name;
}

}

QStringList CloudBackups::earlierNames() const { return namesIn(earlierFolders()); }

bool CloudBackups::isReplaced(const QString& identity, const QList<Backup>& present) const
{
    if (!earlierNames().contains(identity))
        return false;
    const BackupContents earlier(earlierFolders() + '/' + identity);
    return isUsable(earlier, identity) && std::ranges::any_of(present, [&](const Backup& other) {
        return other.identity != identity && other.maker.isSameAs(earlier.maker())
            && other.order > earlier.order();
    });
}

bool CloudBackups::has(const QString& identity) const
{
    // Reading a database takes longer.
    for (const auto& folder : { separateFolders(), earlierFolders() }) {
        if (namesIn(folder).contains(identity) && hasFiles(folder + '/' + identity))
            return true;
    }
    return BackupContents(documents()).identity() == identity;
}

QList<CloudBackups::Backup> CloudBackups::earlier() const
{
    // Sync programs may leave the folders of a backup that has gone.
    QStringList present;
    for (const auto& backup : all()) {
        if (backup.hasMenus)
            present.append(backup.identity);
    }
    QList<Backup> backups;
    for (const auto& name : earlierNames()) {
        const auto folder = earlierFolders() + '/' + name;
        const BackupContents contents(folder);
        if (isUsable(contents, name) && !present.contains(name))
            backups.append({ name, folder, contents.maker(), contents.date(), true, {}, {},
                contents.otherUser() });
    }
    std::ranges::stable_sort(backups, std::greater(), &Backup::date);
    return backups;
}

QList<BackupThinning::Copy> CloudBackups::copiesIn(const QString& folders)
{
    QList<BackupThinning::Copy> copies;
    for (const auto& name : namesIn(folders)) {
        const auto folder = folders + '/' + name;
        const BackupContents contents(folder);
        if (isUsable(contents, name))
            copies.append({ folder, name, contents.maker(), contents.date(), contents.size(), false,
                contents.order() });
    }
    return copies;
}

bool CloudBackups::setAside(const QString& folder, const QString& identity) const
{
    const auto place = earlierFolders() + '/' + identity;
    try {
        makeFolder(earlierFolders());
        if (Files::isTaken(place)) {
            // It was fetched back from there, or another computer has just done the same.
            if (!BackupContents(folder).missing().isEmpty()) {
                remove(folder);
                return true;
            }
            remove(place);
        }
        Files::move(folder, place);
        return true;
    } catch (const FileError& error) {
        Log::warning("[CloudStorage] A replaced backup stays: ", error);
        return false;
    }
}

void CloudBackups::thinOut() const
{
    try {
        for (const auto& folder : BackupThinning(copiesIn(earlierFolders())).needless())
            remove(folder);
        for (const auto& folder : { separateFolders(), earlierFolders() }) {
            // It may be a link to another folder of the user's.
            if (!namesIn(folder).isEmpty())
                removeEmpty(folder);
        }
    } catch (const std::exception& error) {
        Log::warning("[CloudStorage] Too many earlier backups may stay: ", error);
    }
}

void CloudBackups::makeRoom(qint64 size) const
{
    const auto lacking = lackingRoom(m_folder, size);
    if (lacking == 0)
        return;
    auto copies = copiesIn(earlierFolders());
    // What these have replaced isn't the last of its computer.
    for (auto present : copiesIn(separateFolders())) {
        present.isInUse = true;
        if (isWhole(separateFolders(), present.identity))
            copies.append(present);
    }
    // Sync programs would delete those of others on all computers, whose disks may have room.
    copies.removeIf([own = BackupMaker::own()](
                        const BackupThinning::Copy& copy) { return !copy.maker.isSameAs(own); });
    for (const auto& folder : BackupThinning(copies).inTheWay(lacking))
        remove(folder);
}
