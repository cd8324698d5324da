#include "Platform/Base/InstanceLock.h"

#include <cerrno>
#include <fcntl.h>
#include <QFile>
#include <sys/file.h>
#include <unistd.h>
#include <utility>

std::optional<InstanceLock> InstanceLock::take(const QString& path)
{
    // Inherited by a script, the lock would outlive the program and no new start would succeed.
    const int file = open(QFile::encodeName(path).constData(), O_CREAT | O_RDWR | O_CLOEXEC, 0600);
    if (file < 0 || (flock(file, LOCK_EX | LOCK_NB) < 0 && errno == EWOULDBLOCK)) {
        // A folder that can't hold a lock must not keep the program from starting.
        if (file < 0)
            return InstanceLock(-1);
        close(file);
        return std::nullopt;
    }
    return InstanceLock(file);
}

InstanceLock::InstanceLock(InstanceLock&& other) noexcept
    : m_file(std::exchange(other.m_file, -1))
{
}

InstanceLock::~InstanceLock()
{
    if (m_file >= 0)
        close(m_file);
}
