#pragma once

#include <functional>

struct __ptrace_syscall_info;

/// Runs work in a process of its own and halts it before each change to files, to see what a kill
/// at that moment would leave.
namespace HaltedProcess {

/// Which calls of the system count as a change.
using Counts = bool (*)(const __ptrace_syscall_info& call);
bool changesFiles(const __ptrace_syscall_info& call);
/// Leaves out what is written into files: it is in nobody's way before they get their names.
bool changesNames(const __ptrace_syscall_info& call);

/// The work calls `begin` where the changes begin that count.
using Work = std::function<void(const std::function<void()>& begin)>;
/// Asks at each halt whether the process may go on, and kills it when not. True when it has ended
/// by itself.
bool run(const Work& work, Counts counts, const std::function<bool()>& mayGoOn);

}
