#include "Platform/Base/Processes/ProcessTree.h"

#include "Platform/Base/Processes/ProcessFacts.h"
#include "Platform/Base/Processes/ProcessHandle.h"

#include <algorithm>
#include <csignal>
#include <ranges>
#include <unistd.h>
#include <vector>

using namespace std::chrono_literals;
using std::chrono::steady_clock;

namespace {

/// For those that put something in order before they end.
constexpr auto patience = 5s;

struct Member {
    qint64 process;
    FileDescriptor handle;
};

/// Parents come before their children.
using Members = std::vector<Member>;

bool contains(const Members& members, qint64 process)
{
    return std::ranges::any_of(
        members, [&](const Member& member) { return member.process == process; });
}

/// Halts the process, so that it starts nothing more and its children keep their parent. Those of
/// other users stay out.
void add(Members& members, qint64 process, FileDescriptor handle)
{
    if (handle && ProcessHandle::signal(handle, SIGSTOP))
        members.push_back({ process, std::move(handle) });
}

void addDescendants(Members& members, pid_t session)
{
    size_t count = 0;
    do {
        count = members.size();
        for (const auto process : ProcessFacts::all()) {
            if (contains(members, process) || !contains(members, ProcessFacts::parent(process))
                || getsid(pid_t(process)) != session)
                continue;
            auto handle = ProcessHandle::open(process);
            // Before that its number may have passed to another one.
            if (contains(members, ProcessFacts::parent(process)))
                add(members, process, std::move(handle));
        }
    } while (members.size() > count);
}

void removeEnded(Members& members)
{
    const auto end = steady_clock::now() + patience;
    std::erase_if(members, [&](const Member& member) {
        const auto timeLeft
            = std::chrono::ceil<std::chrono::milliseconds>(end - steady_clock::now());
        return ProcessHandle::hasEnded(member.handle, std::max(timeLeft, 0ms));
    });
}

}

bool ProcessTree::includes(qint64 root, qint64 process)
{
    while (process > 0 && process != root)
        process = ProcessFacts::parent(process);
    return process == root;
}

void ProcessTree::end(qint64 root)
{
    const auto session = getsid(pid_t(root));
    Members members;
    add(members, root, ProcessHandle::open(root));
    addDescendants(members, session);
    for (const auto& member : members)
        ProcessHandle::signal(member.handle, SIGTERM);
    // Children first: the system hangs up on halted ones whose parent ends.
    for (const auto& member : members | std::views::reverse)
        ProcessHandle::signal(member.handle, SIGCONT);

    removeEnded(members);
    for (const auto& member : members)
        ProcessHandle::signal(member.handle, SIGSTOP);
    addDescendants(members, session);
    for (const auto& member : members)
        ProcessHandle::signal(member.handle, SIGKILL);
}
