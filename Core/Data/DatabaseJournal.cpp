#include "Core/Data/DatabaseJournal.h"

#include <cerrno>
#include <sqlite3.h>
#include <unistd.h>

namespace {

/// SQLite knows only ENOSPC.
ssize_t writeToDisk(int file, const void* bytes, size_t size, off64_t position)
{
    const auto written = ::pwrite64(file, bytes, size, position);
    if (written < 0 && errno == EDQUOT)
        errno = ENOSPC;
    return written;
}

}

void DatabaseJournal::set(SQLite::Database& database, bool canHaveLog)
{
    if (!canHaveLog) {
        // An earlier log can be read without that memory, by one who is alone.
        database.setBusyTimeout(0);
        for (const auto* setting :
            { "locking_mode = EXCLUSIVE", "journal_mode = TRUNCATE", "locking_mode = NORMAL" })
            database.tryExec(std::string("PRAGMA ") + setting);
        database.setBusyTimeout(busyTimeout);
        return;
    }
    database.exec("PRAGMA journal_mode = WAL");
    // A full disk has no room for the files beside the database, without which it doesn't open. So
    // they stay when the program ends, and the empty log with them.
    int isOn = 1;
    sqlite3_file_control(database.getHandle(), "main", SQLITE_FCNTL_PERSIST_WAL, &isOn);
    constexpr auto largestLog = "1000000";
    database.exec(std::string("PRAGMA journal_size_limit = ") + largestLog);
}

void DatabaseJournal::reportFullQuota()
{
    auto* disk = sqlite3_vfs_find(nullptr);
    const auto function = reinterpret_cast<sqlite3_syscall_ptr>(writeToDisk);
    for (const auto* name : { "pwrite", "pwrite64" })
        disk->xSetSystemCall(disk, name, function);
}
