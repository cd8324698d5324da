#include "Platform/Base/Processes/InstanceLock.h"

#include "Platform/Base/Files/PathBytes.h"

#include <cerrno>
#include <fcntl.h>
#include <sys/file.h>

std::optional<InstanceLock> InstanceLock::take(const QString& path)
{
    // Inherited by a script, the lock would outlive the program and no new start would succeed.
    FileDescriptor file(open(pathBytes(path).constData(), O_CREAT | O_RDWR | O_CLOEXEC, 0600));
    // A folder that can't hold a lock must not keep the program from starting.
    if (file && flock(file.number(), LOCK_EX | LOCK_NB) < 0 && errno == EWOULDBLOCK)
        return std::nullopt;
    return InstanceLock(std::move(file));
}
