/*
 * Reads a backup folder, compares it with the record in its database and brings it into the
 * recorded state; the static functions list, copy and measure what this computer would put into a
 * backup. The constructor loads the database into memory and sets the identity, the record and the
 * plugin names. Later methods work from `present()`, which scans the folder at the first call and
 * keeps the result, with `m_renamed` for items that lie under another name. That result isn't
 * refreshed when the disk changes, so the removing methods ask again whether an item is still
 * there.
 */
#include "Features/Preferences/BackupContents.h"

#include "Core/Data/AppDatabase.h"
#include "Core/Data/AppPaths.h"
#include "Core/Data/Sql.h"
#include "Core/Plugins/PluginFolder.h"
#include "Features/Preferences/CloudTransfer.h"
#include "Platform/Base/Files/DiskPlaces.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/InsideFolder.h"
#include "Platform/Base/Files/LeftToItsComputer.h"
#include "Platform/Base/Files/PortableName.h"
#include "Platform/Base/Files/StandardFolders.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Values/ComposedText.h"
#include "Platform/Base/Values/Digest.h"

#include <QDir>
#include <QDirIterator>
#include <QFileInfo>
#include <ranges>
#include <sqlite3.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

/// The names of the local ones.
const QStringList folders { "Resources", "Plugins", "PluginData" };
/// More than any sync program leaves out. Making what a hostile list asks for would take hours.
constexpr int mostAbsent = 10'000;

/// Far more than any menus take. A larger file would fill the memory.
constexpr qint64 largestDatabase = 500'000'000;

/// The folder is one of the local ones, of which the backup holds a copy.
bool mayStay(
    const QString& link, const QString& localLink, const QString& folder, const QString& copy)
{
    // A link may stay in two cases. Either this computer has a link with the same destination in
    // the same place, or the destination lies in the local folder and its counterpart in the copy:
    // with /a/Plugins as the folder and /b/Plugins as the copy, /a/Plugins/x/f is checked as
    // /b/Plugins/x/f.
    const auto destination = Files::linkDestination(link);
    const auto present = Files::attributes(localLink);
    if (present && present->type == FileAttributes::Type::Link
        && Files::linkDestination(localLink) == destination)
        return true;
    // Plugins may name their own files by the whole path.
    return destination.startsWith(folder + '/')
        && isInside(copy + destination.mid(folder.size()), copy);
}

/// Some sync programs leave out hidden files, too.
QString nameInBackup(const QString& name)
{
    // Whether a hidden name is wanted is asked of the original one, not of what portableName makes
    // of it. The leading dot then becomes a full-width one, which hides nothing: a name that is
    // still ".env" by then becomes "．env".
    const auto portable = portableName(name);
    const bool isWanted = !isLeftToItsComputer(name);
    return portable.startsWith('.') && isWanted ? u'．' + portable.sliced(1) : portable;
}

/// One for all the ways in which clouds may write it.
QString portablePath(const QString& path)
{
    // A key for comparing, not a path to open. In findRenamed the recorded path and the one on the
    // disk both go through it, so nameInBackup has to leave a name that it has already changed as
    // it is.
    auto names = composed(path).split('/');
    std::ranges::transform(names, names.begin(), nameInBackup);
    return names.join('/');
}

AppError missingFolder(const QString& folder)
{
    return AppError("CloudStorage", 1,
        localized("找不到文件夹「%@」。它可能被删除或改名了，也可能在没有连接的外置磁盘上。",
            abbreviatingWithTilde(folder)));
}

QStringList pluginFolders(SQLite::Database& database)
{
    // Empty for a database without the table. Only the last part of each path counts, as the
    // folder may lie elsewhere on another computer: /x/Plugins/abc gives "abc".
    QStringList names;
    // A view of that name may go on for ever.
    if (!database.tableExists("plugins"))
        return names;
    SQLite::Statement rows(database, "SELECT install_path FROM plugins");
    while (rows.executeStep())
        names.append(Sql::value<QString>(rows, 0).section('/', -1));
    return names;
}

}

QString BackupContents::databaseName()
{
    return AppDatabase::defaultDatabaseURL().section('/', -1);
}

QStringList BackupContents::localFolders()
{
    return foldersOfUser() + QStringList { AppPaths::pluginDataDirectory() };
}

QStringList BackupContents::foldersOfUser()
{
    return { AppPaths::resourcesDirectory(), AppPaths::pluginsDirectory() };
}

QString BackupContents::placeOf(const QString& folder)
{
    // canonicalFilePath() is empty when nothing is there. For a link that means a lost target, and
    // this throws; a plain folder that doesn't exist comes back unchanged.
    const QFileInfo info(folder);
    const auto place = info.canonicalFilePath();
    if (place.isEmpty() && info.isSymLink())
        throw missingFolder(info.symLinkTarget());
    return place.isEmpty() ? folder : place;
}

QStringList BackupContents::partsOf(const QString& folder)
{
    // The folder itself comes first, and copyWithParts cuts it off by that position.
    QStringList parts { folder };
    if (!folder.endsWith("/Resources"))
        return parts;
    for (const auto* name : { "templates", "icons", "sounds" }) {
        const auto part = folder + '/' + name;
        if (Files::isLink(part))
            parts.append(part);
        // This looks into a linked folder, too, so its files follow it in the list. copyWithParts
        // needs that order: replacing the folder after its files would undo them. QDir::System
        // makes Qt list links whose target is gone.
        for (const auto& file :
            QDir(part).entryInfoList(QDir::Files | QDir::Hidden | QDir::System)) {
            if (!file.isSymLink())
                continue;
            // Of the links that can't be read, only those to a missing disk throw. The others are
            // just left out of the list.
            if (file.isReadable())
                parts.append(part + '/' + file.fileName());
            else if (DiskPlaces::isOnMissingDisk(file.symLinkTarget()))
                throw missingFolder(QFileInfo(file.symLinkTarget()).path());
        }
    }
    return parts;
}

void BackupContents::copyItem(
    const QString& source, const QString& destination, const QStringList& replacedLinks)
{
    const auto copy = [&] {
        const auto place = placeOf(source);
        if (replacedLinks.isEmpty())
            return Files::copy(place, destination);
        // Errors name the real place, the replaced links the one that partsOf gives. With source
        // /a/R and place /m/R, an error at /m/R/icons/x is looked up as /a/R/icons/x. The first
        // unexpected error removes the whole copy, so that no half of it stays.
        for (const auto& error : Files::copyWhatIsPossible(place, destination, {})) {
            if (replacedLinks.contains(source + error.path.mid(place.size())))
                continue;
            PluginFolder::remove(destination);
            throw error;
        }
    };
    constexpr int mostAttempts = 3;
    for (int attempt = 1;; ++attempt) {
        try {
            return copy();
        } catch (const FileError& error) {
            // Another attempt is made only if a file vanished while the source itself is still
            // there. The third failure, like any other error, goes to the caller. Each attempt
            // resolves the source anew.
            if (error.code() != FileError::NoSuchFileForReading || attempt == mostAttempts
                || !Files::exists(source))
                throw;
        }
    }
}

void BackupContents::copyWithParts(const QString& folder, const QString& copy)
{
    const auto links = partsOf(folder).mid(1);
    copyItem(folder, copy, links);
    for (const auto& part : links) {
        const auto place = copy + part.mid(folder.size());
        // The first copy may have left the link itself here. It has to go before what lies behind
        // it can take its place.
        if (Files::isTaken(place))
            Files::remove(place);
        copyItem(part, place, links);
    }
}

void BackupContents::givePortableNames(const QString& folder, const BackupRecord::Items& items)
{
    // Not for each of what may be thousands of names: it looks at all that is in a folder.
    PluginFolder::makeWritable(folder);
    // Sorted, so from the end a folder follows those in it.
    for (const auto& path : items.keys() | std::views::reverse) {
        // Only the last part changes in each step, since the folders above still have their old
        // names: of Plugins/.a/.b, first .b is renamed, then .a. If two names become the same, the
        // second keeps its own.
        const auto present = folder + '/' + path;
        const auto parent = present.section('/', 0, -2);
        const auto portable = parent + '/' + nameInBackup(present.section('/', -1));
        if (portable == present || Files::isTaken(portable))
            continue;
        try {
            Files::move(present, portable);
        } catch (const FileError& error) {
            // Such a name is longer.
            Log::warning("[CloudStorage] A name that not every cloud takes stays: ", error);
        }
    }
}

bool BackupContents::needPortableNames()
{
    for (const auto& folder : localFolders()) {
        for (const auto& part : partsOf(folder)) {
            // The iterator doesn't follow links, so linked parts are walked on their own. A part
            // that is a single file has no entries; its name was met in the folder that holds the
            // link.
            QDirIterator entries(placeOf(part),
                QDir::AllEntries | QDir::Hidden | QDir::System | QDir::NoDotAndDotDot,
                QDirIterator::Subdirectories);
            while (entries.hasNext()) {
                entries.next();
                if (isNameForLinuxOnly(entries.fileName()))
                    return true;
            }
        }
    }
    return false;
}

qint64 BackupContents::localSize()
{
    qint64 size = QFileInfo(AppDatabase::defaultDatabaseURL()).size();
    // Goes through the same parts as copyWithParts, each at its real place, so what lies behind a
    // link counts as well. Throws while the disk of one is away.
    for (const auto& folder : localFolders()) {
        for (const auto& part : partsOf(folder)) {
            const QFileInfo place(placeOf(part));
            size += BackupRecord::roomOf(
                BackupRecord::itemsIn(place.path(), { place.fileName() }, {}));
        }
    }
    return size;
}

BackupContents::BackupContents(QString folder)
    : m_folder(std::move(folder))
{
    const auto path = m_folder + '/' + databaseName();
    // Reading a pipe would wait for ever.
    const QFileInfo file(path);
    // After an early return the defaults stay: no identity, no record, and missing() names the
    // database.
    if (!file.isFile())
        return;
    if (file.size() > largestDatabase) {
        Log::warning("[CloudStorage] Not a database of this program: ", path);
        return;
    }
    try {
        auto contents = Files::contents(path);
        // Digest and seal are taken from the bytes as they lie on the disk, before two of them
        // change below. The digest remains the identity unless the record has one that can name a
        // folder.
        m_identity = QString::fromLatin1(Digest::of(contents).toHex());
        const auto seal = BackupRecord::sealOf(contents);
        // Anything but a broken seal counts as whole, while only an intact one lets the record be
        // read below.
        m_isDatabaseWhole = seal != BackupRecord::Seal::Broken;
        const auto size = contents.size();
        // Copies of an open database want a log beside them, which memory doesn't have.
        if (size > 20)
            contents[18] = contents[19] = 1;
        // In memory: SQLite would write beside the file, and the sync program may exchange it.
        SQLite::Database database(":memory:", SQLite::OPEN_READWRITE);
        // SQLite works on this very buffer and, without SQLITE_DESERIALIZE_FREEONCLOSE, doesn't
        // free it. `contents` must outlive `database`, which its earlier declaration ensures. If
        // this fails, hasMenus() stays false, though the identity is set.
        if (sqlite3_deserialize(database.getHandle(), "main",
                reinterpret_cast<unsigned char*>(contents.data()), size, size,
                SQLITE_DESERIALIZE_READONLY)
            != SQLITE_OK)
            return;
        m_isDatabaseReadable = database.tableExists("menu_items");
        if (seal == BackupRecord::Seal::Intact)
            m_record = BackupRecord::read(database);
        // Folders are called like it.
        if (m_record && AppPaths::isFolderName(m_record->identity))
            m_identity = m_record->identity;
        m_plugins = pluginFolders(database);
    } catch (const std::exception& error) {
        // A failure of the disk is kept apart from a damaged database, for which diskFailure()
        // stays null. Members set before the error keep their values.
        if (dynamic_cast<const FileError*>(&error))
            m_diskFailure = std::current_exception();
        Log::warning("[CloudStorage] Unreadable database in ", m_folder, ": ", error);
    }
}

bool BackupContents::isConflictingDatabase(const QString& file)
{
    const QFileInfo info(file);
    // The file is read last, when the cheaper tests have ruled out links, folders and anything too
    // large to hold in memory.
    return info.fileName() != databaseName() && info.isFile() && !info.isSymLink()
        && info.size() <= largestDatabase
        && BackupRecord::sealOf(Files::contents(file)) == BackupRecord::Seal::Intact;
}

bool BackupContents::isEmpty() const
{
    const auto database = m_folder + '/' + databaseName();
    if (Files::isTaken(database) || Files::isTaken(CloudTransfer::placeholder(database)))
        return false;
    const auto& items = present();
    // Folders alone, however many, still make an empty backup.
    return std::ranges::all_of(items, &BackupRecord::Item::isFolder);
}

BackupMaker BackupContents::maker() const
{
    if (!m_record)
        return {};
    // The last recorded place is taken for the home folder, of which the last part is used, as in
    // BackupMaker::own(): /home/u gives "u".
    const auto home = m_record->places.isEmpty() ? QString() : m_record->places.last();
    return { m_record->computer, home.section('/', -1), m_record->origin };
}

QString BackupContents::otherUser() const
{
    const QFileInfo database(m_folder + '/' + databaseName());
    const auto owner = database.owner();
    // Disks that tell no users apart name root, "nobody" or a mere number, which gives no name.
    static const QStringList nobody { "root", "nobody" };
    return database.ownerId() == geteuid() || nobody.contains(owner) ? QString() : owner;
}

QDateTime BackupContents::date() const
{
    if (m_record)
        return m_record->date;
    const QFileInfo database(m_folder + '/' + databaseName());
    return database.exists() ? database.lastModified() : QFileInfo(m_folder).lastModified();
}

qint64 BackupContents::size() const
{
    // With a record this counts what it lists, arrived or not; without one, what is there.
    return QFileInfo(m_folder + '/' + databaseName()).size()
        + BackupRecord::roomOf(m_record ? m_record->items : present());
}

const BackupRecord::Items& BackupContents::present() const
{
    if (!m_present) {
        QSet<qint64> sizes;
        if (m_record) {
            for (const auto& item : m_record->items)
                sizes.insert(item.size);
        }
        // The keys are paths within the backup, like "Plugins/a/f", as in the record, so both can
        // be compared key by key.
        m_present = BackupRecord::itemsIn(m_folder, folders, sizes);
        if (m_record)
            findRenamed(*m_present);
    }
    return *m_present;
}

void BackupContents::findRenamed(BackupRecord::Items& items) const
{
    QHash<QString, QString> unknown;
    for (auto item = items.cbegin(); item != items.cend(); ++item) {
        // What the record doesn't know, by its portable path: the candidates for recorded items
        // that aren't found under their own names.
        if (!m_record->items.contains(item.key()))
            unknown.insert(portablePath(item.key()), item.key());
    }
    for (auto item = m_record->items.cbegin(); item != m_record->items.cend(); ++item) {
        if (items.contains(item.key()))
            continue;
        const auto found = unknown.constFind(portablePath(item.key()));
        if (found == unknown.cend())
            continue;
        // From here on the item goes by its recorded name. If the record has Plugins/a/.env and
        // the disk Plugins/a/．env, the entry moves to the first key, and m_renamed leads from
        // there to the second. Erasing the candidate keeps another recorded name from claiming the
        // same file.
        items.insert(item.key(), items.take(*found));
        m_renamed.insert(item.key(), *found);
        unknown.erase(found);
    }
}

QStringList BackupContents::missing() const
{
    QStringList missing;
    if (!m_isDatabaseWhole)
        missing.append(databaseName());
    if (!m_record)
        return missing + pluginsWithoutFolder();
    missing += changedFiles();
    const auto absent = absentFoldersAndLinks();
    // Up to 10,000 absent folders and links go unreported, as tidy() is there to make them. With
    // 10,001 it makes none, so they count as missing.
    return absent.size() > mostAbsent ? missing + absent : missing;
}

QStringList BackupContents::absentFoldersAndLinks() const
{
    QStringList absent;
    const auto& items = present();
    for (auto item = m_record->items.cbegin(); item != m_record->items.cend(); ++item) {
        const auto found = items.constFind(item.key());
        // An item that is there with another digest counts as absent, too.
        if (item->canBeMade() && (found == items.cend() || found->digest != item->digest))
            absent.append(item.key());
    }
    return absent;
}

QStringList BackupContents::changedFiles() const
{
    QStringList changed;
    const auto& items = present();
    for (auto item = m_record->items.cbegin(); item != m_record->items.cend(); ++item) {
        const auto& path = item.key();
        // For an absent file value() gives a default item, so it is compared like a changed one.
        // Files with a placeholder, or left to their computer, aren't named, and so takeFromHere
        // and removeChanged don't replace or remove them as changed.
        if (!item->canBeMade() && items.value(path).digest != item->digest
            && !items.contains(CloudTransfer::placeholder(path)) && !isLeftToItsComputer(path))
            changed.append(path);
    }
    return changed;
}

QStringList BackupContents::pluginsWithoutFolder() const
{
    QStringList missing;
    for (const auto& name : m_plugins) {
        // The folder alone isn't enough: it may have arrived before its files.
        if (!Files::exists(m_folder + "/Plugins/" + name + "/plugin.json"))
            missing.append("Plugins/" + name);
    }
    return missing;
}

QStringList BackupContents::removeLinksToOutside() const
{
    QStringList removed;
    for (const auto& folder : localFolders()) {
        const auto name = folder.section('/', -1);
        const auto copy = m_folder + '/' + name;
        if (!Files::isFolder(copy))
            continue;
        for (const auto& link : linksToOutside(copy)) {
            const auto path = copy + '/' + link;
            const auto item = name + '/' + link;
            // On this computer a renamed link has its recorded name, so m_renamed is searched
            // backwards. Without an entry the item's own path is used.
            const auto localLink = AppPaths::container() + '/' + m_renamed.key(item, item);
            if (mayStay(path, localLink, folder, copy))
                continue;
            PluginFolder::makeWritable(QFileInfo(path).path());
            Files::remove(path);
            removed.append(item);
        }
    }
    if (!removed.isEmpty())
        Log::warning("[CloudStorage] Links that lead out of the backup: ", removed);
    return removed;
}

void BackupContents::tidy() const
{
    if (!m_record)
        return;
    // Foreign items go first, as one may occupy a recorded name. Names come back before anything
    // is made, since new items go into folders with recorded names, and the permissions are set by
    // recorded paths, too.
    const bool isComplete = missing().isEmpty();
    removeForeignItems();
    giveRecordedNames();
    makeAbsentFoldersAndLinks(isComplete);
    giveRecordedPermissions();
}

void BackupContents::takeFromHere() const
{
    if (!m_record)
        return;
    const auto changed = changedFiles();
    QSet<qint64> sizes;
    for (const auto& name : changed)
        sizes.insert(m_record->items.value(name).size);
    const auto here = BackupRecord::itemsIn(AppPaths::container(), folders, sizes);
    // The canonical form lets the comparison below work: a parent that is reached through a link
    // or two dots, or doesn't exist, differs from its own canonical path.
    const auto folder = QFileInfo(m_folder).canonicalFilePath() + '/';
    for (const auto& name : changed) {
        const auto path = folder + name;
        const auto parent = path.section('/', 0, -2);
        const auto own = AppPaths::container() + '/' + name;
        // Only inside the backup, whatever its list says: not behind a link or two dots.
        if (QFileInfo(parent).canonicalFilePath() != parent
            || !AppPaths::isFolderName(name.section('/', -1)))
            continue;
        const auto& recorded = m_record->items[name];
        // A file of a plugin is replaced only by one that is just as recorded. In Resources a file
        // that is too short, say 3 of 10 bytes, goes in any case, and the local one takes its
        // place even if it differs; one of full length with other contents stays unless the local
        // one is as recorded.
        const bool isSame = here.value(name).digest == recorded.digest;
        // The files of a plugin belong together.
        const bool isSingle = name.startsWith("Resources/");
        const auto file = Files::attributes(path);
        // Perhaps only the beginning has arrived, and new files would be made from that.
        if (file && (isSame || (isSingle && file->size < recorded.size)))
            Files::remove(path);
        if ((isSame || isSingle) && !Files::isTaken(path) && Files::exists(own))
            Files::copy(own, path);
    }
}

void BackupContents::removeChanged() const
{
    if (!m_record)
        return;
    // This leaves changed files that the record lists, so they are removed below. Names haven't
    // been given back here, hence presentPath.
    removeForeignItems();
    const auto& items = present();
    for (const auto& name : changedFiles()) {
        const auto path = presentPath(name);
        // The list may name what lies behind a link.
        if (items.contains(name) && Files::isTaken(path))
            PluginFolder::remove(path);
    }
}

QString BackupContents::presentPath(const QString& item) const
{
    return m_folder + '/' + m_renamed.value(item, item);
}

void BackupContents::giveRecordedNames() const
{
    // Sorted, so a folder has its name back before those in it.
    for (auto item = m_renamed.cbegin(); item != m_renamed.cend(); ++item) {
        // The folders above have their recorded names by now, so only the last part comes from the
        // present path. For Plugins/.a/.b, found as Plugins/．a/．b, the second step looks for
        // Plugins/.a/．b. Both paths are equal if only a folder above was renamed.
        const auto path = m_folder + '/' + item.key();
        const auto present = path.section('/', 0, -2) + '/' + item->section('/', -1);
        if (present == path || !Files::isTaken(present) || Files::isTaken(path))
            continue;
        Files::move(present, path);
    }
}

void BackupContents::removeForeignItems() const
{
    // At once, also for the next steps: there may be thousands of items in a folder.
    PluginFolder::makeWritable(m_folder);
    const auto& items = present();
    for (auto item = items.cbegin(); item != items.cend(); ++item) {
        const auto path = presentPath(item.key());
        // Foreign is what the record doesn't list, and what is of another kind or leads elsewhere:
        // a file in place of a folder, a folder in place of a file, a changed link.
        const auto listed = m_record->items.constFind(item.key());
        // While a new backup replaces it, a file may have changed already: better that than none.
        const bool isForeign = listed == m_record->items.cend()
            || ((listed->canBeMade() || item->isFolder()) && listed->digest != item->digest);
        // It may have gone with its folder.
        if (!isForeign || !Files::isTaken(path))
            continue;
        PluginFolder::remove(path);
        Log::info("[CloudStorage] Not part of the backup: ", item.key());
    }
}

void BackupContents::makeAbsentFoldersAndLinks(bool isComplete) const
{
    const auto absent = absentFoldersAndLinks();
    if (absent.size() > mostAbsent)
        return;
    // A copy, to which each new item is added, so that a folder made here can be the parent of the
    // next ones while the cached scan stays as it was.
    auto items = present();
    // Sorted, so a folder comes before those in it.
    for (const auto& path : absent) {
        // Only inside the backup, whatever its list says: not behind a link or two dots.
        const auto parent = path.section('/', 0, -2);
        const auto& item = m_record->items[path];
        // At the top only the three known folders are made, and only if nothing was missing.
        // Deeper down, Plugins/a/b needs Plugins/a as a real folder; if that was skipped, b is
        // skipped as well.
        const bool isInside = parent.isEmpty()
            ? isComplete && item.isFolder() && folders.contains(path)
            : items.contains(parent) && items.value(parent).isFolder()
                && AppPaths::isFolderName(path.section('/', -1));
        if (!isInside)
            continue;
        if (item.isFolder())
            Files::makeFolder(m_folder + '/' + path);
        else
            Files::makeLink(m_folder + '/' + path, item.destination);
        items.insert(path, item);
    }
}

/// Many sync programs bring only what is in a file, and many sticks make a program of each.
void BackupContents::giveRecordedPermissions() const
{
    const auto& items = present();
    for (auto item = items.cbegin(); item != items.cend(); ++item) {
        // An optional: where the record doesn't tell, the permissions stay.
        const auto isProgram = m_record->items.value(item.key()).isExecutable;
        if (!isProgram || isProgram == item->isExecutable)
            continue;
        const auto path = m_folder + '/' + item.key();
        // Only execute bits change: 0644 becomes 0744 for a program, and 0755 becomes 0644 for any
        // other file.
        const auto file = Files::attributes(path);
        // A link would pass on its own permissions, which are all there are.
        if (file && file->type == FileAttributes::Type::File)
            Files::setPermissions(path,
                *isProgram ? file->permissions | S_IXUSR
                           : file->permissions & ~(S_IXUSR | S_IXGRP | S_IXOTH));
    }
}
