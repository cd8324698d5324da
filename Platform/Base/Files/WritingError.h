#pragma once

#include <cerrno>
#include <sys/statvfs.h>

/// Why something couldn't be written into this open folder. Many servers call it a failure of the
/// disk when that is full.
inline int writingError(int folder, int systemError)
{
    struct statvfs disk;
    const bool isFull = systemError == EIO && fstatvfs(folder, &disk) == 0 && disk.f_blocks > 0
        && disk.f_bavail == 0;
    return isFull ? ENOSPC : systemError;
}
