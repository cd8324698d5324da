#include "Features/Preferences/CloudBackups.h"

#include "Core/Data/Leftovers.h"
#include "Core/Plugins/PluginFolder.h"
#include "Core/Plugins/TemporaryItem.h"
#include "Features/Preferences/BackupContents.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/FreeName.h"
#include "Platform/Base/Files/ItemExchange.h"
#include "Platform/Base/Log.h"

#include <algorithm>
#include <cerrno>
#include <functional>
#include <limits>
#include <QDir>
#include <QFileInfo>
#include <QRegularExpression>
#include <sys/stat.h>
#include <unistd.h>

namespace {

bool isRefusal(const FileError& error)
{
    return error.systemError == EACCES || error.systemError == EPERM;
}

bool isAllowed(const std::function<void()>& work)
{
    try {
        work();
        return true;
    } catch (const FileError& error) {
        if (!isRefusal(error))
            throw;
        return false;
    }
}

/// Leaves out what the user can't read.
void copyReadable(const QString& source, const QString& destination)
{
    for (const auto& error : Files::copyWhatIsPossible(source, destination, {})) {
        if (!isRefusal(error)) {
            // The next try shall not take it for the whole.
            PluginFolder::discard(destination);
            throw error;
        }
        Log::warning("[CloudStorage] Can't be taken to the new backup: ", error);
    }
}

/// A folder of another user can't be moved, and would hold up all later backups. What can't be read
/// in it either stays behind: nobody else can delete that.
void moveOrCopy(const QString& source, const QString& destination)
{
    const auto move = [&] { Files::move(source, destination); };
    if (isAllowed(move))
        return;
    // The user's own may only be protected.
    PluginFolder::makeWritable(source);
    if (!isAllowed(move) && !isAllowed([&] { copyReadable(source, destination); }))
        Log::warning("[CloudStorage] Can't be taken to the new backup: ", source);
}

}

CloudBackups::CloudBackups(QString folder)
    : m_folder(std::move(folder))
{
}

bool CloudBackups::isInUse() const
{
    // Any backup will do: a sync program brings a new one to one of its places before the other.
    static const QRegularExpression identity("^[0-9a-f]{64}$");
    return Files::isTaken(documents() + '/' + BackupContents::databaseName())
        && !QDir(separateFolders()).entryList(QDir::Dirs).filter(identity).isEmpty();
}

bool CloudBackups::isClosed() const
{
    return std::ranges::any_of(
        QStringList { m_folder, separateFolders(), earlierFolders() }, [](const QString& folder) {
            const auto attributes = Files::attributes(folder);
            // With the sticky bit, as in /tmp, each one can replace only what is their own.
            return attributes && attributes->owner != getuid()
                && ((attributes->permissions & S_ISVTX) || !QFileInfo(folder).isWritable());
        });
}

std::optional<FileLock> CloudBackups::takeTurn(std::chrono::milliseconds limit) const
{
    const auto file = m_folder + "/.lock";
    try {
        // It would be made where the link leads.
        if (Files::isLink(file))
            Files::remove(file);
        return FileLock(file, limit);
    } catch (const FileError& error) {
        Log::warning("[CloudStorage] Working without a lock: ", error);
        return std::nullopt;
    }
}

QStringList CloudBackups::namesIn(const QString& folder)
{
    return Files::isFolder(folder) && !Files::isLink(folder) ? Files::list(folder) : QStringList();
}

/// Several users of a computer may have opened the folder of the backups to each other. Each backup
/// in it stays private.
void CloudBackups::makeFolder(const QString& folder) const
{
    if (Files::isLink(folder))
        Files::remove(folder);
    if (Files::isTaken(folder))
        return;
    Files::makeFolder(folder, 0700);
    try {
        Files::setPermissions(folder, Files::requiredAttributes(m_folder).permissions);
    } catch (const FileError& error) {
        Log::warning("[CloudStorage] Other users may not use the folder: ", error);
    }
}

/// Each computer has its own: the sync program also brings those of the others, which may be in
/// use.
QString CloudBackups::workingFolder(const QString& name) const
{
    return m_folder + '/' + name + '-' + BackupMaker::own().origin;
}

void CloudBackups::prepare() const
{
    Files::makeFolder(m_folder, 0700);
    Files::makeFolder(documents(), 0700);
    finishExchange();
    removeAbandoned();
}

/// What a computer has left that stopped in the middle of a backup, perhaps for good.
void CloudBackups::removeAbandoned() const
{
    const QStringList unfinished { ".new", ".copy", ".old" };
    QStringList kept;
    for (const auto& name : Files::list(m_folder)) {
        // Other users of the folder can't remove what they have replaced of this one's.
        if (name.startsWith(".old-"))
            PluginFolder::discard(m_folder + '/' + name);
        if (!unfinished.contains(name.section('-', 0, 0)))
            kept.append(m_folder + '/' + name);
    }
    removeLeftovers(m_folder, kept);
}

QList<CloudBackups::Backup> CloudBackups::all() const
{
    // Throws when it belongs to another user of a shared folder, and would look empty.
    if (Files::isTaken(m_folder))
        Files::list(m_folder);
    QList<Backup> backups;
    const auto add = [&](const QString& name, const QString& folder) {
        const BackupContents contents(folder);
        // Sync programs may leave the folders of a backup that has gone.
        if (contents.isEmpty())
            return;
        // Users and sync programs also rename folders, and keep copies under other names.
        const auto identity = contents.hasMenus() ? contents.identity() : name;
        if (std::ranges::find(backups, identity, &Backup::identity) == backups.end())
            backups.append(
                { identity, folder, contents.maker(), contents.date(), contents.hasMenus(),
                    contents.order(), contents.diskFailure(), contents.otherUser() });
    };
    const auto last = BackupContents(documents()).identity();
    add(last, documents());
    for (const auto& name : separateNames()) {
        if (name != last)
            add(name, separateFolders() + '/' + name);
    }
    const auto found = backups;
    backups.removeIf([&](const Backup& backup) {
        return backup.folder != documents() && isReplaced(backup.identity, found);
    });
    std::ranges::stable_sort(backups, std::greater(), &Backup::order);
    return backups;
}

bool CloudBackups::isWhole(const QString& identity) const
{
    return isWhole(separateFolders(), identity) || isWhole(earlierFolders(), identity);
}

bool CloudBackups::isWholeInDocuments(const QString& identity) const
{
    const BackupContents contents(documents());
    return contents.identity() == identity && contents.missing().isEmpty();
}

bool CloudBackups::isWhole(const QString& folder, const QString& identity)
{
    return namesIn(folder).contains(identity)
        && BackupContents(folder + '/' + identity).missing().isEmpty();
}

QString CloudBackups::fullestFolder(const Backup& backup) const
{
    QStringList folders;
    for (const auto& folder : { separateFolders(), earlierFolders() }) {
        if (namesIn(folder).contains(backup.identity))
            folders.append(folder + '/' + backup.identity);
    }
    auto fullest = backup.folder;
    auto fewestMissing = std::numeric_limits<qsizetype>::max();
    for (const auto& folder : folders + QStringList { backup.folder }) {
        const BackupContents contents(folder);
        const auto missing = contents.missing().size();
        // Others could give theirs the same identity.
        if (contents.identity() == backup.identity && contents.otherUser() == backup.otherUser
            && missing < fewestMissing) {
            fullest = folder;
            fewestMissing = missing;
        }
        if (fewestMissing == 0)
            break;
    }
    return fullest;
}

QStringList CloudBackups::replace(const QStringList& old, const QString& newIdentity) const
{
    const auto separate = separateFolders() + '/' + newIdentity;
    const bool hasPlace = Files::isTaken(separate);
    const TemporaryItem copy(workingFolder(".copy"));
    PluginFolder::discard(copy.path);
    Files::copy(incomingFolder(), copy.path);
    makeFolder(separateFolders());
    if (!hasPlace)
        Files::move(copy.path, separate);
    try {
        putInDocuments(incomingFolder());
    } catch (...) {
        if (!hasPlace)
            remove(separate);
        throw;
    }
    // In one step: until the next backup, another computer may replace the one in `Documents`.
    if (hasPlace)
        exchangeItems(copy.path, separate);
    QStringList replaced;
    const auto present = all();
    for (const auto& name : separateNames()) {
        const bool isBack
            = name != newIdentity && isReplaced(name, present) && isWhole(earlierFolders(), name);
        const bool isOld
            = old.contains(name) && std::ranges::none_of(present, [&](const Backup& backup) {
                  return backup.identity == name && backup.maker.isForeign();
              });
        if ((isOld || isBack) && setAside(separateFolders() + '/' + name, name))
            replaced.append(name);
    }
    thinOut();
    return replaced;
}

void CloudBackups::remove(const QString& folder) const
{
    const auto place = workingFolder(".old");
    PluginFolder::discard(place);
    // Files of another user may keep the one before there.
    const TemporaryItem aside(uniqueDestinationPath(place));
    try {
        Files::move(folder, aside.path);
    } catch (const FileError& error) {
        Log::warning("[CloudStorage] A replaced backup stays: ", error);
    }
}

void CloudBackups::putInDocuments(const QString& newBackup) const
{
    Files::move(newBackup, exchangeFolder());
    try {
        exchangeItems(exchangeFolder(), documents());
    } catch (const FileError&) {
        PluginFolder::discard(exchangeFolder());
        throw;
    }
    finishExchange();
}

/// What only the backup aside holds, such as files of the user's own, goes to the one in place.
void CloudBackups::finishExchange() const
{
    for (const auto& aside : { exchangeFolder(), exchangeFolder() + ".old" }) {
        if (!Files::isTaken(aside))
            continue;
        if (Files::isLink(aside)) {
            Files::remove(aside);
            continue;
        }
        // Another user keeps it private. It also lies in a folder of its own.
        if (!isAllowed([&] { Files::list(aside); })) {
            remove(aside);
            continue;
        }
        // The log of an older database would spoil the new one.
        removeLeftover(aside + '/' + BackupContents::databaseName() + "-wal");
        for (const auto& name : Files::list(aside)) {
            // Sync programs bring back the half copies of a backup that was being made. And the
            // backup of a conflicting database has a folder of its own.
            if (!name.startsWith(".copy-") && !Files::isTaken(documents() + '/' + name)
                && !BackupContents::isConflictingDatabase(aside + '/' + name))
                moveOrCopy(aside + '/' + name, documents() + '/' + name);
        }
        keepReplaced(aside);
        // The rest of it would pass for one whose database is on the way.
        if (Files::isTaken(aside))
            remove(aside);
    }
}

void CloudBackups::keepReplaced(const QString& aside) const
{
    const BackupContents replaced(aside);
    // The first version of the program has kept its backup nowhere else. Its database may still be
    // on the way, and comes after it: there it can be restored then.
    if (!replaced.hasMenus() && !replaced.isEmpty() && separateNames().size() < 2) {
        makeFolder(separateFolders());
        return Files::move(aside, uniqueDestinationPath(separateFolders() + "/Documents"));
    }
    const auto identity = replaced.identity();
    if (!replaced.hasMenus() || isWhole(identity))
        return;
    try {
        replaced.removeChanged();
    } catch (const FileError& error) {
        // No later backup could be made, either.
        Log::warning("[CloudStorage] Files of another backup stay: ", error);
    }
    const auto place = separateFolders() + '/' + identity;
    // A sync program may still bring the rest to its place.
    if (Files::isTaken(place) && setAside(aside, identity))
        return;
    makeFolder(separateFolders());
    Files::move(aside, place);
}
