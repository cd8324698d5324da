/*
 * Detects disks mounted by a program and, for these, checks after closing a file that its size has
 * really arrived. On other disks the result of the close alone decides.
 */
#include "Platform/Base/Files/WrittenFile.h"

#include "Platform/Base/Files/CopiedItems.h"
#include "Platform/Base/Queues/WaitUntil.h"

#include <cerrno>
#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <sys/vfs.h>

using namespace std::chrono_literals;

bool isMountedByProgram(int item)
{
    struct statfs disk;
    struct stat info;
    // Behind those with a disk of their own, the system does.
    return fstatfs(item, &disk) == 0 && disk.f_type == FUSE_SUPER_MAGIC && fstat(item, &info) == 0
        && major(info.st_dev) == 0;
}

bool closeWritten(FileDescriptor& file, int folder, const char* name, bool isMounted)
{
    struct stat written;
    // Taken before the close, while the descriptor still knows how much was written.
    const bool isSizeKnown = isMounted && fstat(file.number(), &written) == 0;
    if (!file.close())
        return false;
    // A missing file counts as not yet whole; another failure proves nothing about the size and
    // ends the wait as a success.
    const auto isWhole = [&] {
        struct stat info;
        return latestStat(folder, name, &info, 0) == 0 ? info.st_size >= written.st_size
                                                       : errno != ENOENT;
    };
    // Some take a moment to know the new size.
    if (!isSizeKnown || waitUntil(500ms, isWhole, 100ms))
        return true;
    errno = EIO;
    return false;
}
