#pragma once

#include <cerrno>

/// The error for what a disk can't hold, such as a link on a USB stick. Anybody may make one where
/// it can, so other rights, which some systems speak of then, wouldn't help.
inline int unheldError(int systemError)
{
    return systemError == EPERM || systemError == ENOSYS ? EOPNOTSUPP : systemError;
}
