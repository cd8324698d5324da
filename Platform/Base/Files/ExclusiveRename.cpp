#include "Platform/Base/Files/ExclusiveRename.h"

#include <cerrno>
#include <cstdio>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

/// For a file that has both names.
bool removeFirstName(int fromFolder, const char* from, int toFolder, const char* to)
{
    // This changes nothing on the disk. But with it FUSE knows that programs which have the file
    // open go on writing under the new name, and doesn't tell the old size there.
    renameat(fromFolder, from, toFolder, to);
    if (unlinkat(fromFolder, from, 0) == 0 || errno == ENOENT)
        return true;
    const int systemError = errno;
    // After any other failure the first name may have gone all the same.
    if (systemError == EACCES || systemError == EPERM)
        unlinkat(toFolder, to, 0);
    errno = systemError;
    return false;
}

}

bool renameExclusively(int fromFolder, const char* from, int toFolder, const char* to)
{
    if (renameat2(fromFolder, from, toFolder, to, RENAME_NOREPLACE) == 0)
        return true;
    if (errno != EINVAL && errno != ENOSYS)
        return false;
    // Some network file systems can't refuse by themselves.
    struct stat info;
    const bool isFile
        = fstatat(fromFolder, from, &info, AT_SYMLINK_NOFOLLOW) == 0 && S_ISREG(info.st_mode);
    // Disks refuse a second name that is taken, also when somebody else has just taken it. Not all
    // give a file a second one.
    if (isFile && linkat(fromFolder, from, toFolder, to, 0) == 0)
        return removeFirstName(fromFolder, from, toFolder, to);
    // A folder replaces nothing but an empty one.
    const auto isTaken = [&] { return fstatat(toFolder, to, &info, AT_SYMLINK_NOFOLLOW) == 0; };
    if (!isTaken() && renameat(fromFolder, from, toFolder, to) == 0)
        return true;
    const int systemError = errno;
    errno = isTaken() ? EEXIST : systemError;
    return false;
}
