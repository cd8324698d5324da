#include "Platform/Base/Files/Files.h"

#include <array>
#include <cerrno>
#include <climits>
#include <fcntl.h>
#include <QFile>
#include <sys/stat.h>
#include <unistd.h>

namespace {

/// Throws when the system call has failed.
void check(int result, FileError::Access access, const QString& path)
{
    if (result < 0)
        throw FileError::fromSystem(access, errno, path);
}

}

void Files::makeSingleFolder(const QString& path)
{
    check(::mkdir(QFile::encodeName(path).constData(), 0777), FileError::Access::Writing, path);
}

void Files::makeLink(const QString& path, const QString& destination)
{
    check(
        ::symlink(QFile::encodeName(destination).constData(), QFile::encodeName(path).constData()),
        FileError::Access::Writing, path);
}

QString Files::linkDestination(const QString& path)
{
    std::array<char, PATH_MAX> target;
    const auto length
        = ::readlink(QFile::encodeName(path).constData(), target.data(), target.size());
    check(int(length), FileError::Access::Reading, path);
    return QFile::decodeName(QByteArray(target.data(), length));
}

void Files::setPermissions(const QString& path, int permissions)
{
    check(::chmod(QFile::encodeName(path).constData(), mode_t(permissions) & 07777),
        FileError::Access::Writing, path);
}

void Files::setModified(const QString& path, const QDateTime& date)
{
    const auto milliseconds = date.toMSecsSinceEpoch();
    const std::array<timespec, 2> times { {
        { .tv_sec = 0, .tv_nsec = UTIME_OMIT },
        { .tv_sec = milliseconds / 1000, .tv_nsec = milliseconds % 1000 * 1'000'000 },
    } };
    check(::utimensat(
              AT_FDCWD, QFile::encodeName(path).constData(), times.data(), AT_SYMLINK_NOFOLLOW),
        FileError::Access::Writing, path);
}
