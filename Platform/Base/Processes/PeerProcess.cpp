#include "Platform/Base/Processes/PeerProcess.h"

#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Processes/ProcessHandle.h"

#include <sys/stat.h>

std::optional<FileIdentity> FileIdentity::of(const QString& path)
{
    struct stat status;
    if (::stat(pathBytes(path).constData(), &status) != 0)
        return std::nullopt;
    return FileIdentity { status.st_dev, status.st_ino };
}

std::optional<PeerProcess> PeerProcess::find(pid_t number)
{
    auto handle = ProcessHandle::open(number);
    if (!handle)
        return std::nullopt;
    const auto folder = QStringLiteral("/proc/%1/").arg(number);
    const auto executable = FileIdentity::of(folder + "exe");
    const auto numbers = FileIdentity::of(folder + "ns/pid");
    if (!executable || !numbers)
        return std::nullopt;
    PeerProcess process(
        std::move(handle), *executable, numbers == FileIdentity::of("/proc/self/ns/pid"));
    // Still running, so everything above was told of this process and not of a successor.
    if (!process.isRunning())
        return std::nullopt;
    return process;
}

PeerProcess::PeerProcess(
    FileDescriptor handle, FileIdentity executable, bool sharesOurProcessNumbers)
    : m_handle(std::move(handle))
    , m_executable(executable)
    , m_sharesOurProcessNumbers(sharesOurProcessNumbers)
{
}

bool PeerProcess::isRunning() const { return !ProcessHandle::hasEnded(m_handle); }
