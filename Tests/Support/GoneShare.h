#pragma once

#include "Platform/Base/Queues/Answer.h"

#include <atomic>
#include <cstring>
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

/// It lies on a share: whoever looks at it while the server is gone waits until that is back.
inline constexpr auto fileOnShare = "/share/run.sh";
/// Another one for a while.
inline std::atomic<const char*> placeOnShare = fileOnShare;
inline std::atomic isServerGone = true;
inline const Answer<bool> serverIsBack;

// In place of the system's own, so only one file of a program can include this.
extern "C" {
int statx(int folder, const char* path, int flags, unsigned mask, struct statx* info)
{
    const bool asksServer = (flags & AT_STATX_DONT_SYNC) == 0;
    if (asksServer && isServerGone && std::strcmp(path, placeOnShare) == 0)
        serverIsBack.wait();
    return int(syscall(SYS_statx, folder, path, flags, mask, info));
}
int stat(const char* path, struct stat* info)
{
    if (isServerGone && std::strcmp(path, placeOnShare) == 0)
        serverIsBack.wait();
    return fstatat(AT_FDCWD, path, info, 0);
}
}
