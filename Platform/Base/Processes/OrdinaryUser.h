#pragma once

#include <grp.h>
#include <QtGlobal>
#include <unistd.h>

/// Gives up root's rights for the rest of the process, so that the system refuses what it refuses
/// everybody. Does nothing for other users.
inline void becomeOrdinaryUser()
{
    constexpr uid_t nobody = 65534;
    if (geteuid() != 0)
        return;
    const bool isDone = setgroups(0, nullptr) == 0 && setresgid(nobody, nobody, nobody) == 0
        && setresuid(nobody, nobody, nobody) == 0;
    if (!isDone)
        qFatal("Can't give up root's rights");
}
