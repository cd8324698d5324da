/*
 * Holds an exclusive flock through an open descriptor, so that closing it with the object lets the
 * next one in.
 */
#include "Platform/Base/Files/FileLock.h"

#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Queues/WaitUntil.h"

#include <cerrno>
#include <fcntl.h>
#include <sys/file.h>

namespace {

FileDescriptor opened(const QString& file)
{
    // Without O_CLOEXEC a program started meanwhile would inherit the descriptor and could keep
    // the lock beyond this object's life.
    FileDescriptor descriptor(
        open(pathBytes(file).constData(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
    if (!descriptor)
        throw FileError::fromSystem(FileError::Access::Writing, errno, file);
    return descriptor;
}

}

FileLock::FileLock(const QString& file)
    : m_file(opened(file))
{
    while (flock(m_file.number(), LOCK_EX) != 0) {
        if (errno != EINTR)
            throw FileError::fromSystem(FileError::Access::Writing, errno, file);
    }
}

FileLock::FileLock(const QString& file, std::chrono::milliseconds limit)
    : m_file(opened(file))
{
    int error = 0;
    // Another holder or a signal means trying again. The last result stays in error, so a lock
    // still taken at the limit is thrown as EWOULDBLOCK.
    const auto isSettled = [&] {
        error = flock(m_file.number(), LOCK_EX | LOCK_NB) == 0 ? 0 : errno;
        return error != EWOULDBLOCK && error != EINTR;
    };
    waitUntil(limit, isSettled);
    if (error != 0)
        throw FileError::fromSystem(FileError::Access::Writing, error, file);
}
