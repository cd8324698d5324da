/*
 * Makes sure that written data has reached the disk, or throws. The variant with a path leads to
 * the one with an open folder, which picks the system call by the kind of item, and isLoss() sorts
 * real losses from disks that merely can't answer.
 */
#include "Platform/Base/Files/DiskWait.h"

#include "Platform/Base/Files/FileDescriptor.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/GlobalQueue.h"
#include "Platform/Base/Queues/Outcome.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

// Reads errno, so nothing may come between the sync call and this one.
bool isLoss(int result)
{
    // Some can't tell, and some servers tell only those who have opened the file to write.
    constexpr std::array untold { EINVAL, EOPNOTSUPP, EACCES, EPERM, EBADF };
    return result != 0 && std::ranges::find(untold, errno) == untold.end();
}

void waitForDisk(const QString& path)
{
    // The folder may be a link.
    waitForDisk(AT_FDCWD, pathBytes(Files::isFolder(path) ? path + "/." : path), path);
}

void waitForDisk(int folder, const QByteArray& name, const QString& path)
{
    const auto fail = [&] { throw FileError::fromSystem(FileError::Access::Writing, errno, path); };
    struct stat info;
    if (fstatat(folder, name.constData(), &info, AT_SYMLINK_NOFOLLOW) != 0)
        fail();
    if (!S_ISREG(info.st_mode) && !S_ISDIR(info.st_mode))
        return;
    constexpr int flags = O_RDONLY | O_NONBLOCK | O_NOFOLLOW | O_CLOEXEC;
    const FileDescriptor item(openat(folder, name.constData(), flags));
    // syncfs covers the whole file system of the folder, so it may also wait for what other
    // programs have written there.
    auto* const sync = S_ISDIR(info.st_mode) ? syncfs : fsync;
    // Nobody may have the right to read it.
    if (item && isLoss(sync(item.number())))
        fail();
}

void hurryToDisk(const QString& path)
{
    GlobalQueue::post([path] {
        // No caller is left to catch an error on the queue, so it ends in the log.
        if (const auto outcome = Outcome<void>::of([&] { waitForDisk(path); }); !outcome)
            Log::warning("Not on the disk: ", outcome.errorText());
    });
}
