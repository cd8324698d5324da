/*
 * Makes single folders and links, reads where links lead, and sets permissions and dates, each by
 * a direct system call on the path. Failures reach the caller as a FileError that carries the
 * system's error number and the path.
 */
#include "Platform/Base/Files/Files.h"

#include "Platform/Base/Files/LinkMaking.h"
#include "Platform/Base/Files/PathBytes.h"

#include <array>
#include <cerrno>
#include <climits>
#include <fcntl.h>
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
    // The umask takes its bits from 0777. A missing parent or a taken name makes this throw.
    check(::mkdir(pathBytes(path).constData(), 0777), FileError::Access::Writing, path);
}

void Files::makeLink(const QString& path, const QString& destination)
{
    // The system call would end the destination at the null and link to a shorter path.
    if (destination.contains(QChar::Null))
        throw FileError::fromSystem(FileError::Access::Writing, EINVAL, path);
    const int error
        = ::makeLink(AT_FDCWD, pathBytes(path).constData(), pathBytes(destination).constData());
    if (error != 0)
        throw FileError::fromSystem(FileError::Access::Writing, error, path);
}

QString Files::linkDestination(const QString& path)
{
    std::array<char, PATH_MAX> target;
    const auto length = ::readlink(pathBytes(path).constData(), target.data(), target.size());
    check(int(length), FileError::Access::Reading, path);
    // readlink adds no null at the end, so the length has to come along.
    return pathText(QByteArray(target.data(), length));
}

void Files::setPermissions(const QString& path, int permissions)
{
    const auto item = pathBytes(path);
    check(::chmod(item.constData(), mode_t(permissions) & 07777), FileError::Access::Writing, path);
    // Some drivers of disks that keep no permissions only say that it was done, others say EPERM.
    struct stat info { };
    check(::stat(item.constData(), &info), FileError::Access::Reading, path);
    // Only the nine rwx bits count: 0644 wanted but 0755 found differ by 0111, which throws.
    if (((info.st_mode ^ mode_t(permissions)) & 0777) != 0)
        throw FileError::fromSystem(FileError::Access::Writing, EPERM, path);
}

void Files::setModified(const QString& path, const QDateTime& date)
{
    const auto milliseconds = date.toMSecsSinceEpoch();
    // The access time stays. 1500 ms become 1 s and 500,000,000 ns.
    const std::array<timespec, 2> times { {
        { .tv_sec = 0, .tv_nsec = UTIME_OMIT },
        { .tv_sec = milliseconds / 1000, .tv_nsec = milliseconds % 1000 * 1'000'000 },
    } };
    // Dates a link itself, whereas setPermissions follows it.
    check(::utimensat(AT_FDCWD, pathBytes(path).constData(), times.data(), AT_SYMLINK_NOFOLLOW),
        FileError::Access::Writing, path);
}
