#pragma once

#include "Platform/Base/Files/PortableName.h"

#include <cerrno>
#include <sys/stat.h>
#include <sys/statvfs.h>

/// Why nothing could be written under this name into the open folder.
inline int writingError(int folder, const QString& name, int systemError)
{
    // So some disks answer to a name that they can't hold.
    struct stat info;
    if (systemError == ENOENT && isNameForLinuxOnly(name) && fstat(folder, &info) == 0
        && info.st_nlink > 0)
        return EINVAL;
    // Many servers call it a failure of the disk when that is full.
    struct statvfs disk;
    const bool isFull = systemError == EIO && fstatvfs(folder, &disk) == 0 && disk.f_blocks > 0
        && disk.f_bavail == 0;
    return isFull ? ENOSPC : systemError;
}
