#pragma once

#include "Platform/Base/Files/FileDescriptor.h"

#include <cerrno>
#include <chrono>
#include <poll.h>
#include <QtGlobal>

// The header of Debian 12 is written for C alone.
extern "C" {
#include <sys/pidfd.h>
}

/// Holds a process, so that its number can't come to mean a later one. Readable, for `poll`, as
/// soon as the process has ended.
namespace ProcessHandle {

/// Nothing open when there is no such process.
inline FileDescriptor open(qint64 process) { return FileDescriptor(pidfd_open(pid_t(process), 0)); }

inline bool signal(const FileDescriptor& process, int number)
{
    return pidfd_send_signal(process.number(), number, nullptr, 0) == 0;
}

/// Has it ended, or does it within this time?
inline bool hasEnded(const FileDescriptor& process, std::chrono::milliseconds patience = {})
{
    pollfd end { process.number(), POLLIN, 0 };
    int count = 0;
    do
        count = poll(&end, 1, int(patience.count()));
    while (count < 0 && errno == EINTR);
    return count != 0;
}

}
