/*
 * Lists the files, folders and links of a backup with their digests, and keeps that list with the
 * backup's date and maker in tables inside its own database. Both forms of itemsIn() walk the
 * folders through one recursion and differ in what they read and in what a failure does. store()
 * writes the tables, commits, and then seals the finished file through its header. sealOf() checks
 * the bytes of such a file without opening it as a database, and read() turns the tables back into
 * a record, dropping paths that could lead outside.
 */
#include "Features/Preferences/BackupRecord.h"

#include "Core/Data/DatabaseCopy.h"
#include "Core/Data/Sql.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Values/Digest.h"

#include <algorithm>
#include <functional>
#include <QtEndian>
#include <sys/stat.h>

namespace {

/// Templates and Public, before the home folder. Earlier versions lead items to their places only
/// when these are as many as they know, so those lie in a column that they pass over.
constexpr qsizetype laterPlacesCount = 2;

/// No item is listed like this.
const QString unread = QStringLiteral("unread");

QString hex(const QByteArray& digest) { return QString::fromLatin1(digest.toHex()); }

// A link is judged by the path that it holds, so what it leads to is neither read nor needed.
QString digestOf(const QString& path, FileAttributes::Type type)
{
    return hex(type == FileAttributes::Type::Link
            ? Digest::of(Files::linkDestination(path).toUtf8())
            : Digest::ofFile(path));
}

// How a listing treats its files: which sizes are worth reading, and whether a FileError ends the
// listing or is replaced by a fallback. Other exceptions pass through in both cases.
struct Reading {
    std::function<bool(qint64 size)> isWanted;
    BackupRecord::Unreadable unreadable;

    template <class Result, class Read> Result valueOr(const Result& fallback, Read&& read) const
    {
        try {
            return read();
        } catch (const FileError&) {
            if (unreadable == BackupRecord::Unreadable::Refused)
                throw;
            return fallback;
        }
    }
};

void addItem(
    const QString& backup, const QString& path, const Reading& reading, BackupRecord::Items& items)
{
    using Type = FileAttributes::Type;
    const auto place = backup + '/' + path;
    const auto attributes = reading.valueOr(std::optional<FileAttributes>(),
        [&] { return std::optional(Files::requiredAttributes(place)); });
    // Without attributes the item is left out, and so is what lies below it. That happens only
    // when failures are passed over, as otherwise valueOr() has thrown.
    if (!attributes || attributes->type == Type::Other)
        return;
    if (attributes->type != Type::Folder) {
        const auto size = attributes->size;
        const bool isWanted = attributes->type == Type::Link || reading.isWanted(size);
        const auto digest = [&] { return digestOf(place, attributes->type); };
        const auto destination = [&] {
            return attributes->type == Type::Link ? Files::linkDestination(place) : QString();
        };
        // An item that wasn't wanted or couldn't be read gets the digest "unread" instead of an
        // empty one, because an empty digest would make it a folder.
        items.insert(path,
            { isWanted ? reading.valueOr(unread, digest) : unread, size,
                attributes->type == Type::File && (attributes->permissions & S_IXUSR) != 0,
                reading.valueOr(QString(), destination) });
        return;
    }
    // The folder goes in before its contents are listed, so it stays in the record, seemingly
    // empty, when the listing fails and is passed over.
    items.insert(path, {});
    for (const auto& name : reading.valueOr(QStringList(), [&] { return Files::list(place); }))
        addItem(backup, path + '/' + name, reading, items);
}

BackupRecord::Items listItems(
    const QString& backup, const QStringList& folders, const Reading& reading)
{
    BackupRecord::Items items;
    for (const auto& folder : folders)
        addItem(backup, folder, reading, items);
    return items;
}

// SQLite's header counts the changes, and leaves a number to the application. That is the seal: the
// beginning of the digest of all that follows the header, and then the last byte of the count.
constexpr qsizetype headerLength = 100;
constexpr qsizetype countPlace = 24;
constexpr qsizetype sealPlace = 68;

quint32 numberAt(const QByteArray& database, qsizetype place)
{
    return qFromBigEndian<quint32>(database.constData() + place);
}

// The shift drops the first byte of the digest to make place for the count. A digest that begins
// with 12 34 56 78 and a count of 7 give 34 56 78 07. The database must have at least the 100
// bytes of the header.
quint32 sealFor(const QByteArray& database, quint32 changes)
{
    const auto digest = Digest::of(QByteArrayView(database).sliced(headerLength));
    return numberAt(digest, 0) << 8 | (changes & 0xff);
}

double seconds(const QDateTime& date) { return double(date.toMSecsSinceEpoch()) / 1000; }

// Rounded, because a fraction of a second kept as a double can come back slightly below the whole
// millisecond, and cutting it off would lose one.
QDateTime dateAt(SQLite::Statement& row, int column)
{
    return QDateTime::fromMSecsSinceEpoch(qRound64(Sql::value<double>(row, column) * 1000));
}

/// Others can write in the cloud folder, and so change the list. Only what lies in a listed folder
/// belongs to the backup: nothing behind a link or two dots.
BackupRecord::Items withoutOutside(const BackupRecord::Items& listed)
{
    BackupRecord::Items items;
    // Sorted, so a folder comes before those in it.
    for (auto item = listed.cbegin(); item != listed.cend(); ++item) {
        const auto& path = item.key();
        // The folder is looked up among the accepted items, so a refusal extends to all below it:
        // without "Plugins/..", "Plugins/../x" has no folder either. A path without a slash needs
        // none.
        const auto folder = items.constFind(path.left(path.lastIndexOf('/')));
        const bool isInFolder
            = !path.contains('/') || (folder != items.cend() && folder->isFolder());
        const auto name = path.section('/', -1);
        if (isInFolder && !name.isEmpty() && name != "." && name != "..")
            items.insert(path, *item);
    }
    return items;
}

void removeTables(SQLite::Database& database)
{
    database.exec("DROP TABLE IF EXISTS backup_record");
    database.exec("DROP TABLE IF EXISTS backup_items");
}

}

BackupRecord::Items BackupRecord::itemsIn(
    const QString& backup, const QStringList& folders, Unreadable unreadable)
{
    return listItems(backup, folders, { [](qint64) { return true; }, unreadable });
}

BackupRecord::Items BackupRecord::itemsIn(
    const QString& backup, const QStringList& folders, const QSet<qint64>& sizes)
{
    return listItems(backup, folders,
        { [&](qint64 size) { return sizes.contains(size); }, Unreadable::PassedOver });
}

// Each item counts at least one block, folders and empty files too: 0 bytes take 4096, and 5000
// take 8192. An exact multiple gets one block more, so the sum is rather too high than too low.
qint64 BackupRecord::roomOf(const Items& items)
{
    constexpr qint64 block = 4096;
    qint64 room = 0;
    for (const auto& item : items)
        room += (item.size / block + 1) * block;
    return room;
}

void BackupRecord::store(const QString& path) const
{
    auto database = openCopy(path);
    SQLite::Transaction transaction(database);
    // An earlier version restores them with the rest.
    removeTables(database);
    // read() finds columns by their position and tells older tables by how many there are, so a
    // new column belongs at the end.
    database.exec("CREATE TABLE backup_record "
                  "(computer TEXT NOT NULL, made_at REAL NOT NULL, ordered_at REAL NOT NULL, "
                  "identity TEXT NOT NULL, places TEXT NOT NULL, origin TEXT NOT NULL, "
                  "later_places TEXT NOT NULL)");
    database.exec("CREATE TABLE backup_items (path TEXT NOT NULL PRIMARY KEY, digest TEXT, "
                  "size INTEGER NOT NULL, executable INTEGER NOT NULL, destination TEXT)");
    auto earlierPlaces = places;
    QStringList laterPlaces;
    // The last place is the home folder and stays last. Of A, B, C, D and home, start is 2: C and
    // D go to their own column, and A, B and home remain.
    if (places.size() > laterPlacesCount) {
        const auto start = places.size() - 1 - laterPlacesCount;
        laterPlaces = places.sliced(start, laterPlacesCount);
        earlierPlaces.remove(start, laterPlacesCount);
    }
    Sql::execute(database, "INSERT INTO backup_record VALUES (?, ?, ?, ?, ?, ?, ?)", computer,
        seconds(date), seconds(std::max(date, order)), identity, earlierPlaces.join('\n'), origin,
        laterPlaces.join('\n'));
    for (auto item = items.cbegin(); item != items.cend(); ++item)
        Sql::execute(database, "INSERT INTO backup_items VALUES (?, ?, ?, ?, ?)", item.key(),
            item->digest, item->size, item->isExecutable.value_or(false), item->destination);
    // The seal covers the bytes of the file, so the tables must be committed before these are
    // read.
    transaction.commit();
    const auto contents = Files::contents(path);
    // The seal is one more change.
    const auto seal = sealFor(contents, numberAt(contents, countPlace) + 1);
    // This changes only the header, which the digest leaves out. SQLite takes the number as
    // signed, so the cast keeps the bits.
    database.exec("PRAGMA application_id = " + std::to_string(qint32(seal)));
}

std::optional<BackupRecord> BackupRecord::read(SQLite::Database& database)
{
    if (!database.tableExists("backup_record") || !database.tableExists("backup_items"))
        return std::nullopt;
    BackupRecord record;
    SQLite::Statement origin(database, "SELECT * FROM backup_record");
    if (!origin.executeStep())
        return std::nullopt;
    record.computer = Sql::value<QString>(origin, 0);
    record.date = dateAt(origin, 1);
    // Earlier versions have ordered them by their dates.
    record.order = origin.getColumnCount() > 2 ? dateAt(origin, 2) : record.date;
    if (origin.getColumnCount() > 3)
        record.identity = Sql::value<QString>(origin, 3);
    if (origin.getColumnCount() > 4)
        record.places = Sql::value<QString>(origin, 4).split('\n');
    if (origin.getColumnCount() > 5)
        record.origin = Sql::value<QString>(origin, 5);
    const auto laterPlaces
        = origin.getColumnCount() > 6 ? Sql::value<QString>(origin, 6) : QString();
    // Undoes the split in store(): A, B and home with C and D become A, B, C, D and home again.
    if (!laterPlaces.isEmpty())
        record.places = record.places.first(record.places.size() - 1) + laterPlaces.split('\n')
            + QStringList { record.places.last() };
    SQLite::Statement rows(database, "SELECT * FROM backup_items");
    const bool namesPrograms = rows.getColumnCount() > 3;
    const bool namesDestinations = rows.getColumnCount() > 4;
    while (rows.executeStep())
        record.items.insert(Sql::value<QString>(rows, 0),
            { Sql::value<QString>(rows, 1), Sql::value<qint64>(rows, 2),
                namesPrograms ? std::optional(Sql::value<bool>(rows, 3)) : std::nullopt,
                namesDestinations ? Sql::value<QString>(rows, 4) : QString() });
    record.items = withoutOutside(record.items);
    return record;
}

BackupRecord::Seal BackupRecord::sealOf(const QByteArray& database)
{
    if (database.size() <= headerLength)
        return Seal::None;
    const auto seal = numberAt(database, sealPlace);
    const auto changes = numberAt(database, countPlace);
    // Any later change through SQLite raises the count. A seal ending in 07 no longer fits a count
    // of 8, so the record below it doesn't count.
    if (seal == 0 || (seal & 0xff) != (changes & 0xff))
        return Seal::None;
    return seal == sealFor(database, changes) ? Seal::Intact : Seal::Broken;
}

// Besides the tables the number is cleared, since sealOf() takes 0 for no seal.
void BackupRecord::remove(const QString& path)
{
    auto database = openCopy(path);
    removeTables(database);
    database.exec("PRAGMA application_id = 0");
}
