#include "Platform/Base/Processes/ChildProcess.h"

#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Processes/ChildOutput.h"
#include "Platform/Base/Processes/ProcessHandle.h"
#include "Platform/Base/Processes/ProcessTree.h"
#include "Platform/Base/Queues/Answer.h"
#include "Platform/Base/Queues/GlobalQueue.h"
#include "Platform/Base/SystemError.h"

#include <cerrno>
#include <csignal>
#include <fcntl.h>
#include <linux/close_range.h>
#include <mutex>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>
#include <vector>

namespace {

void check(int result)
{
    if (result != 0)
        throw SystemError(result);
}

/// A list of texts in the form that the system takes.
class TextArray {
public:
    void append(const QByteArray& text)
    {
        // The program would read only what stands before the null.
        check(text.contains('\0') ? EINVAL : 0);
        m_texts.push_back(text);
    }

    char** data()
    {
        m_pointers.clear();
        for (auto& text : m_texts)
            m_pointers.push_back(text.data());
        m_pointers.push_back(nullptr);
        return m_pointers.data();
    }

private:
    std::vector<QByteArray> m_texts;
    std::vector<char*> m_pointers;
};

class SpawnActions {
public:
    SpawnActions() { check(posix_spawn_file_actions_init(&m_actions)); }
    ~SpawnActions() { posix_spawn_file_actions_destroy(&m_actions); }
    posix_spawn_file_actions_t* get() { return &m_actions; }

private:
    posix_spawn_file_actions_t m_actions;
};

class SpawnAttributes {
public:
    explicit SpawnAttributes(ChildProcess::Options::Leads leads)
    {
        check(posix_spawnattr_init(&m_attributes));
        // The child starts with signals as the system delivers them, whatever this process does.
        sigset_t signals;
        sigfillset(&signals);
        posix_spawnattr_setsigdefault(&m_attributes, &signals);
        sigemptyset(&signals);
        posix_spawnattr_setsigmask(&m_attributes, &signals);
        posix_spawnattr_setpgroup(&m_attributes, 0);
        const int group = leads == ChildProcess::Options::Leads::Session ? POSIX_SPAWN_SETSID
                                                                         : POSIX_SPAWN_SETPGROUP;
        posix_spawnattr_setflags(&m_attributes,
            static_cast<short>(POSIX_SPAWN_SETSIGDEF | POSIX_SPAWN_SETSIGMASK | group));
    }
    ~SpawnAttributes() { posix_spawnattr_destroy(&m_attributes); }
    posix_spawnattr_t* get() { return &m_attributes; }

private:
    posix_spawnattr_t m_attributes;
};

pid_t spawn(const ChildProcess::Options& options, const ChildOutput& output)
{
    SpawnActions actions;
    if (options.input)
        check(
            posix_spawn_file_actions_adddup2(actions.get(), options.input.number(), STDIN_FILENO));
    else
        check(posix_spawn_file_actions_addopen(
            actions.get(), STDIN_FILENO, "/dev/null", O_RDONLY, 0));
    const bool outlivesReader = options.endsWith == ChildProcess::Options::EndsWith::Process;
    for (const int standardOutput : { STDOUT_FILENO, STDERR_FILENO }) {
        if (!options.capturesOutput)
            continue;
        const int end = output.writingEnd(standardOutput);
        if (!outlivesReader) {
            check(posix_spawn_file_actions_adddup2(actions.get(), end, standardOutput));
            continue;
        }
        // When this program is killed, a script would lose the command that writes next, and go on
        // with what follows it. Who could read as well only waits, once the pipe is full.
        const auto path = "/proc/self/fd/" + std::to_string(end);
        check(posix_spawn_file_actions_addopen(
            actions.get(), standardOutput, path.c_str(), O_RDWR, 0));
        constexpr int largestPipe = 1024 * 1024;
        fcntl(end, F_SETPIPE_SZ, largestPipe);
    }
    if (options.workingDirectory) {
        const auto folder = pathBytes(*options.workingDirectory);
        check(posix_spawn_file_actions_addchdir_np(actions.get(), folder.constData()));
    }
    // The system closes them when the program begins. If the child did it before, this thread would
    // wait with it for a disk that doesn't answer and holds one of them.
    constexpr int first = STDERR_FILENO + 1;
    if (close_range(first, ~0U, CLOSE_RANGE_CLOEXEC) != 0)
        check(posix_spawn_file_actions_addclosefrom_np(actions.get(), first));

    const auto program = pathBytes(options.program);
    TextArray arguments;
    arguments.append(program);
    for (const auto& argument : options.arguments)
        arguments.append(textBytes(argument));
    TextArray environment;
    if (options.environment) {
        for (auto entry = options.environment->begin(); entry != options.environment->end();
             ++entry)
            environment.append(entry.key().toUtf8() + '=' + textBytes(entry.value()));
    }

    SpawnAttributes attributes(options.leads);
    pid_t processId = 0;
    check(posix_spawn(&processId, program.constData(), actions.get(), attributes.get(),
        arguments.data(), options.environment ? environment.data() : environ));
    return processId;
}

}

struct ChildProcess::State {
    pid_t processId = 0;
    std::mutex mutex;
    // From then on the number may belong to another process.
    bool isCollected = false;
    /// Given when nothing of a tree that had to end is left. None begins after the child's end.
    std::optional<Answer<bool>> treeHasEnded;

    /// Waits for the end, and only then takes the child's number out of use.
    int collect()
    {
        siginfo_t info;
        while (waitid(P_PID, processId, &info, WEXITED | WNOWAIT) != 0 && errno == EINTR) { }
        std::unique_lock lock(mutex);
        if (const auto end = treeHasEnded) {
            lock.unlock();
            end->wait();
            lock.lock();
        }
        int status = 0;
        while (waitpid(processId, &status, 0) < 0 && errno == EINTR) { }
        isCollected = true;
        return WIFSIGNALED(status) ? WTERMSIG(status) : WEXITSTATUS(status);
    }

    /// With the lock held.
    bool isRunning() const
    {
        if (isCollected)
            return false;
        siginfo_t info {};
        return waitid(P_PID, processId, &info, WEXITED | WNOHANG | WNOWAIT) == 0
            && info.si_pid == 0;
    }
};

std::shared_ptr<ChildProcess> ChildProcess::start(Options options, Completion completion)
{
    auto output = std::make_shared<ChildOutput>(options.capturesOutput);
    auto state = std::make_shared<State>();
    state->processId = spawn(options, *output);
    output->closeWritingEnds();
    options.input.close();
    if (options.endsWith == Options::EndsWith::Process)
        output->readUntilEndOf(ProcessHandle::open(state->processId));

    GlobalQueue::post([output, state, completion = std::move(completion)] {
        auto result = output->read();
        result.exitCode = state->collect();
        if (completion)
            completion(result);
    });
    return std::shared_ptr<ChildProcess>(new ChildProcess(state));
}

ChildProcess::ChildProcess(std::shared_ptr<State> state)
    : m_state(std::move(state))
{
}

QString ChildProcess::cutOutputText()
{
    constexpr auto bytesInMegabyte = 1024 * 1024;
    return localized(
        "输出超过了 %d MB 的上限，其余部分没有接收。", largestOutput / bytesInMegabyte);
}

qint64 ChildProcess::processId() const { return m_state->processId; }

bool ChildProcess::isRunning() const
{
    std::scoped_lock lock(m_state->mutex);
    return m_state->isRunning();
}

bool ChildProcess::includes(qint64 process) const
{
    std::scoped_lock lock(m_state->mutex);
    return m_state->isRunning()
        && (getpgid(pid_t(process)) == m_state->processId
            || ProcessTree::includes(m_state->processId, process));
}

void ChildProcess::terminate()
{
    std::scoped_lock lock(m_state->mutex);
    if (!m_state->isCollected)
        kill(m_state->processId, SIGTERM);
}

void ChildProcess::terminateTree()
{
    std::scoped_lock lock(m_state->mutex);
    if (m_state->treeHasEnded || !m_state->isRunning())
        return;
    const auto& end = m_state->treeHasEnded.emplace();
    GlobalQueue::post([root = m_state->processId, end] {
        ProcessTree::end(root);
        end.give(true);
    });
}
