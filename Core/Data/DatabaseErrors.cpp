/*
 * Runs database work and turns what SQLiteCpp throws into an AppError with a code and a text for
 * the user. The overload with a connection runs inside the plain one: it first asks the open files
 * for their last system error and recasts apparent corruption as an I/O error, then the outer one
 * translates.
 */
#include "Core/Data/DatabaseErrors.h"

#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Localized.h"

#include <sqlite3.h>
#include <SQLiteCpp/Exception.h>

namespace {

/// What people can do something about, in their language.
QString textOf(int code, const char* text)
{
    // Extended codes keep the plain one in their low byte: SQLITE_IOERR_READ is 266, and 266 &
    // 0xff is 10, SQLITE_IOERR.
    constexpr int plainCode = 0xff;
    switch (code & plainCode) {
    case SQLITE_FULL: return localized("磁盘空间不足，无法保存。");
    case SQLITE_READONLY: return localized("数据库不可写入，请检查它的权限。");
    case SQLITE_BUSY: return localized("另一个程序正在使用数据库。");
    case SQLITE_CANTOPEN:
        return localized("无法打开数据库。它的磁盘可能没有连接，或者您没有访问它的权限。");
    case SQLITE_IOERR: return localized("数据库所在的磁盘没有响应。它可能已断开或损坏。");
    case SQLITE_CORRUPT:
    case SQLITE_NOTADB: return localized("数据库文件已损坏。");
    default: return QString::fromUtf8(text);
    }
}

}

bool hasDiskFailed(sqlite3* database)
{
    // The journal is also the log.
    for (const int which : { SQLITE_FCNTL_FILE_POINTER, SQLITE_FCNTL_JOURNAL_POINTER }) {
        sqlite3_file* file = nullptr;
        sqlite3_file_control(database, "main", which, &file);
        int error = 0;
        if (file && file->pMethods)
            file->pMethods->xFileControl(file, SQLITE_FCNTL_LAST_ERRNO, &error);
        if (FileError::fromSystem(FileError::Access::Reading, error, {}).isFailureOfDisk())
            return true;
    }
    return false;
}

void translatingErrors(const std::function<void()>& work)
{
    try {
        work();
    } catch (const SQLite::Exception& error) {
        // Not every failure knows more than its plain code.
        const auto extended = error.getExtendedErrorCode();
        // Both extended codes are about the shared memory beside the log. Their plain code is
        // SQLITE_IOERR, so without this test the text would blame the disk.
        const bool isDiskFull = error.getErrorCode() == SQLITE_FULL
            || extended == SQLITE_IOERR_SHMSIZE || extended == SQLITE_IOERR_SHMOPEN;
        if (isDiskFull)
            throw AppError("SQLite", SQLITE_FULL, textOf(SQLITE_FULL, error.what()));
        throw AppError("SQLite", extended >= 0 ? extended : error.getErrorCode(),
            textOf(error.getErrorCode(), error.what()));
    }
}

void translatingErrors(sqlite3* database, const std::function<void()>& work)
{
    translatingErrors([&] {
        try {
            work();
        } catch (const SQLite::Exception& error) {
            // The new exception has no extended code, so the outer function takes its plain one,
            // 10.
            if (error.getErrorCode() == SQLITE_CORRUPT && hasDiskFailed(database))
                throw SQLite::Exception(error.what(), SQLITE_IOERR);
            throw;
        }
    });
}
