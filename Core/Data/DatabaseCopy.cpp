/*
 * Copies databases through SQLite's backup interface and opens finished copies for changes; the
 * overload that takes a path opens its source read-only and hands it on to the other.
 */
#include "Core/Data/DatabaseCopy.h"

#include "Platform/Base/Files/Files.h"

#include <sqlite3.h>
#include <SQLiteCpp/Backup.h>

namespace {

constexpr int busyTimeoutMilliseconds = 5000;

}

void copyDatabase(SQLite::Database& source, const QString& destination)
{
    try {
        SQLite::Database copy(destination.toStdString(),
            SQLite::OPEN_READWRITE | SQLite::OPEN_CREATE, busyTimeoutMilliseconds);
        {
            SQLite::Backup backup(copy, source);
            // Without a page count, one step copies everything, so any other answer means that a
            // lock was in the way.
            if (backup.executeStep() != SQLITE_DONE)
                throw SQLite::Exception("Database is busy", SQLITE_BUSY);
        }
        // One file is then the whole database.
        copy.exec("PRAGMA journal_mode = DELETE");
    } catch (...) {
        // The connection to the copy is already closed here, as it was declared inside the try
        // block.
        if (Files::isTaken(destination))
            Files::remove(destination);
        throw;
    }
}

void copyDatabase(const QString& source, const QString& destination)
{
    SQLite::Database database(source.toStdString(), SQLite::OPEN_READONLY, busyTimeoutMilliseconds);
    copyDatabase(database, destination);
}

SQLite::Database openCopy(const QString& path)
{
    SQLite::Database copy(path.toStdString(), SQLite::OPEN_READWRITE, busyTimeoutMilliseconds);
    copy.exec("PRAGMA synchronous = OFF");
    return copy;
}
