#include "TevoltaHelper/Installer/HelperKeeper.h"

#include "Platform/Base/Files/FileDescriptor.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Files/SystemFolders.h"
#include "Platform/Base/SystemError.h"
#include "TevoltaHelper/Protocol/HelperService.h"

#include <csignal>
#include <ctime>
#include <fcntl.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <vector>

namespace {

constexpr timespec restartPause { .tv_sec = 1, .tv_nsec = 0 };

/// The lock that a keeper holds as long as it lives.
FileDescriptor openLockFile()
{
    const auto path = SystemFolders::runtime() + '/' + HelperService::name + ".lock";
    Files::makeFolder(SystemFolders::runtime());
    FileDescriptor file(
        ::open(pathBytes(path).constData(), O_RDWR | O_CREAT | O_CLOEXEC | O_NOFOLLOW, 0600));
    if (!file)
        throw SystemError();
    return file;
}

struct flock wholeFile()
{
    struct flock lock { };
    lock.l_type = F_WRLCK;
    lock.l_whence = SEEK_SET;
    return lock;
}

/// Lets go of what was inherited: whoever started the installation waits for the end of its output.
void moveOutputToLog()
{
    const auto path = pathBytes(HelperService::logPath());
    const FileDescriptor log(
        ::open(path.constData(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC | O_NOFOLLOW, 0600));
    const FileDescriptor nothing(::open("/dev/null", O_RDWR | O_CLOEXEC));
    ::dup2(nothing.number(), STDIN_FILENO);
    ::dup2(log ? log.number() : nothing.number(), STDOUT_FILENO);
    ::dup2(log ? log.number() : nothing.number(), STDERR_FILENO);
}

pid_t startHelper(const sigset_t& originalMask)
{
    const auto program = pathBytes(HelperService::installedPath());
    std::vector<QByteArray> environment { "LANG=C.UTF-8",
        "PATH=/usr/local/sbin:/usr/local/bin:/usr/sbin:/usr/bin:/sbin:/bin" };
    if (!SystemFolders::areGenuine())
        environment.push_back("TEVOLTA_SYSTEM_ROOT=" + qgetenv("TEVOLTA_SYSTEM_ROOT"));
    std::vector<char*> variables;
    for (auto& variable : environment)
        variables.push_back(variable.data());
    variables.push_back(nullptr);

    const auto helper = ::fork();
    if (helper == 0) {
        ::prctl(PR_SET_PDEATHSIG, SIGKILL);
        ::sigprocmask(SIG_SETMASK, &originalMask, nullptr);
        char* const arguments[] { const_cast<char*>(program.constData()), nullptr };
        ::execve(program.constData(), arguments, variables.data());
        ::_exit(EXIT_FAILURE);
    }
    return helper;
}

[[noreturn]] void keepHelper(FileDescriptor started)
{
    const auto lockFile = openLockFile();
    auto lock = wholeFile();
    if (::fcntl(lockFile.number(), F_SETLK, &lock) != 0)
        ::_exit(EXIT_FAILURE);

    sigset_t signals;
    sigset_t originalMask;
    ::sigemptyset(&signals);
    ::sigaddset(&signals, SIGTERM);
    ::sigaddset(&signals, SIGCHLD);
    ::sigprocmask(SIG_BLOCK, &signals, &originalMask);
    sigset_t termination;
    ::sigemptyset(&termination);
    ::sigaddset(&termination, SIGTERM);

    while (true) {
        const auto helper = startHelper(originalMask);
        if (started) {
            [[maybe_unused]] const auto written = ::write(started.number(), "", 1);
            started = FileDescriptor();
        }
        int status = 0;
        while (helper > 0 && ::waitpid(helper, &status, WNOHANG) == 0) {
            if (::sigwaitinfo(&signals, nullptr) == SIGTERM) {
                // It has nothing to put away, and one that hangs must go, too.
                ::kill(helper, SIGKILL);
                ::waitpid(helper, nullptr, 0);
                ::_exit(EXIT_SUCCESS);
            }
        }
        if (helper > 0 && WIFEXITED(status) && WEXITSTATUS(status) == EXIT_SUCCESS)
            ::_exit(EXIT_SUCCESS);
        if (::sigtimedwait(&termination, nullptr, &restartPause) == SIGTERM)
            ::_exit(EXIT_SUCCESS);
    }
}

}

void HelperKeeper::endRunning()
{
    const auto lockFile = openLockFile();
    auto holder = wholeFile();
    if (::fcntl(lockFile.number(), F_GETLK, &holder) != 0)
        throw SystemError();
    if (holder.l_type == F_UNLCK || holder.l_pid <= 0)
        return;
    ::kill(holder.l_pid, SIGTERM);
    auto lock = wholeFile();
    while (::fcntl(lockFile.number(), F_SETLKW, &lock) != 0) {
        if (errno != EINTR)
            throw SystemError();
    }
}

void HelperKeeper::leaveBehind()
{
    int ends[2];
    if (::pipe2(ends, O_CLOEXEC) != 0)
        throw SystemError();
    FileDescriptor reading(ends[0]);
    FileDescriptor writing(ends[1]);

    const auto keeper = ::fork();
    if (keeper < 0)
        throw SystemError();
    if (keeper == 0) {
        ::setsid();
        [[maybe_unused]] const auto moved = ::chdir("/");
        moveOutputToLog();
        keepHelper(std::move(writing));
    }
    writing = FileDescriptor();
    char byte;
    if (::read(reading.number(), &byte, 1) != 1)
        throw AppError("install-helper", 1, "The helper couldn't be started");
}
