/*
 * Exchanges the SQLite files in a copied folder for whole copies, taken anew from the folder in
 * use. Each is first made in a temporary place by copyWhole(), which tries SQLite's own way and
 * then a copy of the bare files, again and again for about a minute. Only a finished one replaces
 * the file in the copy. A database that stays busy ends everything with an error, while other
 * failures leave the plain copy where it is.
 */
#include "Features/Preferences/DatabasesInUse.h"

#include "Core/Data/AppPaths.h"
#include "Core/Data/DatabaseCopy.h"
#include "Core/Data/DatabaseFiles.h"
#include "Core/Plugins/TemporaryItem.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Values/UniqueId.h"

#include <chrono>
#include <QDirIterator>
#include <QFile>
#include <sqlite3.h>

namespace {

// Needs 19 bytes, since the mode is at offset 18. A file that is shorter or can't be opened counts
// as no database.
bool mayBeInUse(const QString& path)
{
    constexpr qsizetype modePlace = 18;
    constexpr char hasLog = 2;
    QFile file(path);
    const auto header = file.open(QIODevice::ReadOnly) ? file.read(modePlace + 1) : QByteArray();
    if (header.size() <= modePlace || !header.startsWith("SQLite format 3"))
        return false;
    // Whoever reads a database with a log leaves an empty one behind.
    return header[modePlace] != hasLog || Files::exists(path + "-wal");
}

QStringList databasesIn(const QString& folder)
{
    QStringList databases;
    QDirIterator files(
        folder, QDir::Files | QDir::Hidden | QDir::NoSymLinks, QDirIterator::Subdirectories);
    while (files.hasNext()) {
        const auto path = files.next();
        if (mayBeInUse(path))
            databases.append(path);
    }
    return databases;
}

/// The file itself comes first: what follows tells how to undo a change that has only begun.
const QStringList endings { "", "-journal", "-wal" };

// One entry for each ending, in their order. A missing file gives a null date, so a journal that
// comes or goes counts as a change too.
QList<QDateTime> changesOf(const QString& database)
{
    QList<QDateTime> changes;
    for (const auto& ending : endings) {
        const auto file = Files::attributes(database + ending);
        changes.append(file ? file->modified : QDateTime());
    }
    return changes;
}

/// For one that nobody may read, since a long change is under way. False when its files have
/// changed meanwhile.
bool copyBeforeChange(const QString& database, const QString& destination)
{
    const TemporaryItem folder(destination + ".files");
    Files::makeSingleFolder(folder.path);
    const auto files = folder.path + "/database";
    // Taken before the first file is copied and compared after the last, so that a write in
    // between shows.
    const auto changes = changesOf(database);
    try {
        for (const auto& ending : endings) {
            if (Files::exists(database + ending))
                Files::copy(database + ending, files + ending);
        }
    } catch (const FileError& error) {
        // A journal may vanish between the check and the copy. That is a change like others, and
        // the caller tries again.
        if (error.code() != FileError::NoSuchFileForReading)
            throw;
        return false;
    }
    if (changesOf(database) != changes)
        return false;
    // SQLite looks for the journal and the log under the database's own name, hence the common
    // beginning of the three copies. With them it can take back the unfinished change.
    auto copy = openCopy(files);
    copyDatabase(copy, destination);
    return true;
}

/// False when somebody goes on writing to it.
bool copyWhole(const QString& database, const QString& destination)
{
    constexpr auto longestWait = std::chrono::minutes(1);
    const auto end = std::chrono::steady_clock::now() + longestWait;
    do {
        try {
            copyDatabase(database, destination);
            return true;
        } catch (const SQLite::Exception& error) {
            // Only a busy database is worth another try; other errors go to the caller.
            if (error.getErrorCode() != SQLITE_BUSY)
                throw;
        }
        if (copyBeforeChange(database, destination))
            return true;
    } while (std::chrono::steady_clock::now() < end);
    return false;
}

}

void copyDatabasesInUse(const QString& folder, const QString& copy)
{
    for (const auto& database : databasesIn(copy)) {
        // Here on this disk: SQLite's locks don't work on every share.
        const TemporaryItem whole(AppPaths::tmpDirectory() + '/' + uniqueId());
        // With copy "/t/c", the file "/t/c/a/b.db" gives "/a/b.db", which is then looked up in
        // folder. So both paths must agree on whether they end in a slash.
        const auto name = database.sliced(copy.size());
        bool isWhole = false;
        try {
            isWhole = copyWhole(folder + name, whole.path);
        } catch (const std::exception& error) {
            Log::warning("[CloudStorage] Copied like any file: ", database, ": ", error);
            continue;
        }
        if (!isWhole)
            throw AppError("CloudStorage", 1,
                localized(
                    "「%@」正在被插件写入。请等它完成后再试。", folder.section('/', -1) + name));
        // Has to come before the removal, as the permissions are read from the file that goes.
        Files::setPermissions(whole.path, Files::requiredAttributes(database).permissions);
        Files::remove(database);
        Files::copy(whole.path, database);
        // These belong to the file just removed. SQLite could apply an old journal or log to the
        // new database and damage it.
        for (const auto& companion : DatabaseFiles::companions) {
            if (Files::exists(database + companion))
                Files::remove(database + companion);
        }
    }
}
