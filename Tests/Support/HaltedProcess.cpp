/*
 * Forks a child that does the work under ptrace, and follows it from one system call to the next.
 * The child runs freely until the work calls its `begin`, which stops it for the parent to take
 * over. From then on the parent looks at each call before the kernel carries it out, and asks the
 * caller about those that count.
 */
#include "Tests/Support/HaltedProcess.h"

#include "Platform/Base/AppError.h"

#include <csignal>
#include <fcntl.h>
#include <sys/ptrace.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

pid_t start(const HaltedProcess::Work& work)
{
    const auto process = fork();
    if (process != 0)
        return process;
    try {
        work([] {
            ptrace(PTRACE_TRACEME, 0, 0, 0);
            raise(SIGSTOP);
        });
        // Leaves without the exit handlers and buffered output that the fork copied from the test.
        _exit(0);
    } catch (const std::exception& error) {
        qCritical("%s", qPrintable(errorText(error)));
        _exit(1);
    }
}

}

bool HaltedProcess::changesNames(const __ptrace_syscall_info& call)
{
    switch (call.entry.nr) {
#ifdef SYS_open
    // Newer architectures such as arm64 have only the variants that end in "at".
    case SYS_rename:
    case SYS_unlink:
    case SYS_rmdir:
    case SYS_mkdir:
    case SYS_symlink:
#endif
    case SYS_renameat2:
    case SYS_unlinkat:
    case SYS_mkdirat:
    case SYS_symlinkat: return true;
    default: return false;
    }
}

bool HaltedProcess::changesFiles(const __ptrace_syscall_info& call)
{
    switch (call.entry.nr) {
    // The flags are the third argument here but the second of open(). Opening counts only if it
    // may create a file.
    case SYS_openat: return call.entry.args[2] & O_CREAT;
#ifdef SYS_open
    case SYS_open: return call.entry.args[1] & O_CREAT;
#endif
    case SYS_pwrite64:
    case SYS_ftruncate:
    case SYS_fchmod:
    case SYS_copy_file_range: return true;
    default: return changesNames(call);
    }
}

bool HaltedProcess::run(const Work& work, Counts counts, const std::function<bool()>& mayGoOn)
{
    const auto process = start(work);
    int status = 0;
    waitpid(process, &status, 0);
    // System calls are marked with 0x80 in their stop signal, new threads are traced too, and the
    // child dies if the test does.
    ptrace(PTRACE_SETOPTIONS, process, 0,
        PTRACE_O_TRACESYSGOOD | PTRACE_O_TRACECLONE | PTRACE_O_EXITKILL);
    ptrace(PTRACE_SYSCALL, process, 0, 0);
    for (pid_t thread = 0; (thread = waitpid(-1, &status, __WALL)) > 0;) {
        if (!WIFSTOPPED(status)) {
            if (thread == process)
                return true;
            continue;
        }
        __ptrace_syscall_info call {};
        const bool isCall = WSTOPSIG(status) == (SIGTRAP | 0x80);
        if (isCall)
            ptrace(PTRACE_GET_SYSCALL_INFO, thread, sizeof(call), &call);
        // Each call stops twice, on entry and on exit. Only on entry are the files still as they
        // were before it; for other stops `op` stays zero.
        if (call.op == PTRACE_SYSCALL_INFO_ENTRY && counts(call) && !mayGoOn()) {
            kill(process, SIGKILL);
            while (waitpid(-1, &status, __WALL) > 0) { }
            return false;
        }
        // Traps and SIGSTOP come from the tracing itself and are swallowed. Other signals are
        // passed on, as the child would have received them.
        const bool isOwnSignal
            = !isCall && WSTOPSIG(status) != SIGTRAP && WSTOPSIG(status) != SIGSTOP;
        ptrace(PTRACE_SYSCALL, thread, 0, isOwnSignal ? WSTOPSIG(status) : 0);
    }
    return false;
}
