#include "Platform/Base/Processes/InstanceLock.h"

#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Processes/ProcessFacts.h"

#include <array>
#include <cerrno>
#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

namespace {

/// As long as any process number, so that a new one takes the place of the old even on a full disk.
constexpr int noteLength = 10;

// Inherited by a script, the lock would outlive the program and no new start would succeed.
FileDescriptor opened(const QByteArray& path)
{
    return FileDescriptor(open(path.constData(), O_CREAT | O_RDWR | O_CLOEXEC, 0600));
}

bool isTaken(const FileDescriptor& file)
{
    return flock(file.number(), LOCK_EX | LOCK_NB) < 0 && errno == EWOULDBLOCK;
}

/// Was its process killed while it waited for a disk? It keeps the lock until the disk answers.
bool isLeftBehind(const FileDescriptor& file)
{
    std::array<char, noteLength> holder;
    return pread(file.number(), holder.data(), noteLength, 0) == noteLength
        && ProcessFacts::hasEnded(QByteArray(holder.data(), noteLength).trimmed().toLongLong());
}

}

std::optional<InstanceLock> InstanceLock::take(const QString& path)
{
    const auto name = pathBytes(path);
    auto file = opened(name);
    if (file && isTaken(file)) {
        if (!isLeftBehind(file))
            return std::nullopt;
        unlink(name.constData());
        file = opened(name);
        if (file && isTaken(file))
            return std::nullopt;
    }
    // A folder that can't hold a lock must not keep the program from starting.
    const auto note = QByteArray::number(getpid()).leftJustified(noteLength);
    if (file)
        (void)!pwrite(file.number(), note.constData(), noteLength, 0);
    return InstanceLock(std::move(file));
}

InstanceLock::~InstanceLock()
{
    // A program that is being started from a disk that doesn't answer still has the file open.
    if (m_file)
        flock(m_file.number(), LOCK_UN);
}
