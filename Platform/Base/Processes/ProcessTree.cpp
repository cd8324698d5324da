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

/// The rest of the program opens files meanwhile, and few systems allow more than 1024.
constexpr size_t mostHandles = 500;

struct Member {
    qint64 process;
    /// Those beyond the limit have none. They are asked to end while they are halted, when their
    /// number can't pass to another process, and then left to themselves.
    FileDescriptor handle;
};

bool signal(const Member& member, int number)
{
    return member.handle ? ProcessHandle::signal(member.handle, number)
                         : kill(pid_t(member.process), number) == 0;
}

/// Parents come before their children.
using Members = std::vector<Member>;

bool contains(const Members& members, qint64 process)
{
    return std::ranges::any_of(
        members, [&](const Member& member) { return member.process == process; });
}

/// Halts the process, so that it starts nothing more and its children keep their parent. Those of
/// other users stay out.
void add(Members& members, Member member)
{
    if (signal(member, SIGSTOP))
        members.push_back(std::move(member));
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
            Member member { process,
                members.size() < mostHandles ? ProcessHandle::open(process) : FileDescriptor() };
            // Before that its number may have passed to another one.
            if (contains(members, ProcessFacts::parent(process)))
                add(members, std::move(member));
        }
    } while (members.size() > count);
}

void removeEnded(Members& members)
{
    const auto end = steady_clock::now() + patience;
    std::erase_if(members, [&](const Member& member) {
        const auto timeLeft
            = std::chrono::ceil<std::chrono::milliseconds>(end - steady_clock::now());
        return !member.handle || ProcessHandle::hasEnded(member.handle, std::max(timeLeft, 0ms));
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
    add(members, { root, ProcessHandle::open(root) });
    addDescendants(members, session);
    for (const auto& member : members)
        signal(member, SIGTERM);
    // Children first: the system hangs up on halted ones whose parent ends.
    for (const auto& member : members | std::views::reverse)
        signal(member, SIGCONT);

    removeEnded(members);
    for (const auto& member : members)
        signal(member, SIGSTOP);
    addDescendants(members, session);
    for (const auto& member : members)
        signal(member, SIGKILL);
}
