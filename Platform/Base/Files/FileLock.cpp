#include "Platform/Base/Files/FileLock.h"

#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/PathBytes.h"

#include <cerrno>
#include <fcntl.h>
#include <sys/file.h>

FileLock::FileLock(const QString& file)
    : m_file(open(pathBytes(file).constData(), O_RDWR | O_CREAT | O_CLOEXEC, 0600))
{
    if (!m_file)
        throw FileError::fromSystem(FileError::Access::Writing, errno, file);
    while (flock(m_file.number(), LOCK_EX) != 0) {
        if (errno != EINTR)
            throw FileError::fromSystem(FileError::Access::Writing, errno, file);
    }
}
