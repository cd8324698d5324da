#include "Platform/Base/Processes/ChildOutput.h"

#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/SystemError.h"

#include <cerrno>
#include <fcntl.h>
#include <mutex>
#include <poll.h>
#include <set>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <vector>

using namespace std::chrono_literals;
using std::chrono::steady_clock;

namespace {

/// For what a script hands to others, which write a little later.
constexpr auto lastWords = 500ms;

/// The outputs whose writers outlive their reader. The lock also guards their reading ends.
struct LastingOutputs {
    std::mutex mutex;
    std::set<ChildOutput*> outputs;
};

LastingOutputs& lastingOutputs()
{
    static auto* outputs = new LastingOutputs;
    return *outputs;
}

/// A closed pipe would end whoever writes to it, so a process of its own reads what comes.
void throwAwayWhatComes(FileDescriptor reading)
{
    try {
        ChildProcess::start(
            {
                .program = "/bin/sh",
                .arguments = { "-c", "exec 3<&0; cat <&3 3<&- >/dev/null 2>&1 &" },
                .workingDirectory = "/",
                .capturesOutput = false,
                .input = std::move(reading),
                .leads = ChildProcess::Options::Leads::Session,
            },
            {});
    } catch (const std::exception& error) {
        Log::warning("[ChildOutput] Nobody reads on: ", error);
    }
}

}

ChildOutput::ChildOutput(bool isCaptured)
{
    if (!isCaptured)
        return;
    for (auto& pipe : m_pipes) {
        std::array<int, 2> ends;
        // No other child may inherit an end: it would hold the pipe open.
        if (pipe2(ends.data(), O_CLOEXEC) != 0)
            throw SystemError();
        pipe.reading = FileDescriptor(ends[0]);
        pipe.writing = FileDescriptor(ends[1]);
    }
}

ChildOutput::~ChildOutput()
{
    if (!m_process)
        return;
    std::scoped_lock lock(lastingOutputs().mutex);
    lastingOutputs().outputs.erase(this);
}

void ChildOutput::closeWritingEnds()
{
    for (auto& pipe : m_pipes)
        pipe.writing.close();
}

void ChildOutput::readUntilEndOf(FileDescriptor process)
{
    if (!process)
        return;
    m_process = std::move(process);
    std::scoped_lock lock(lastingOutputs().mutex);
    lastingOutputs().outputs.insert(this);
}

ChildProcess::Result ChildOutput::read()
{
    ChildProcess::Result result;
    std::array<pollfd, 3> waiting {
        pollfd { m_pipes[0].reading.number(), POLLIN, 0 },
        pollfd { m_pipes[1].reading.number(), POLLIN, 0 },
        pollfd { m_process.number(), POLLIN, 0 },
    };
    std::optional<steady_clock::time_point> end;
    std::vector<char> buffer(64 * 1024);
    const auto closePipe = [&](size_t index) {
        std::scoped_lock lock(lastingOutputs().mutex);
        m_pipes[index].reading.close();
        // A negative number is skipped by poll.
        waiting[index].fd = -1;
    };
    /// Answers how many bytes that were.
    const auto readSome = [&](size_t index) {
        auto& contents = m_pipes[index].contents;
        const auto count = ::read(waiting[index].fd, buffer.data(), buffer.size());
        // Without a reader the child would end in the middle of its work.
        if (count > 0 && contents.size() > ChildProcess::largestOutput)
            result.isOutputCut = true;
        else if (count > 0)
            contents.append(buffer.data(), count);
        else if (count == 0 || errno != EINTR)
            closePipe(index);
        return count;
    };
    while (waiting[0].fd >= 0 || waiting[1].fd >= 0) {
        const auto timeLeft
            = end ? std::chrono::ceil<std::chrono::milliseconds>(*end - steady_clock::now()) : -1ms;
        if (end && timeLeft <= 0ms)
            break;
        if (poll(waiting.data(), waiting.size(), int(timeLeft.count())) <= 0)
            continue;
        if (waiting[2].fd >= 0 && waiting[2].revents != 0) {
            end = steady_clock::now() + lastWords;
            waiting[2].fd = -1;
        }
        for (size_t index = 0; index < m_pipes.size(); ++index) {
            if (waiting[index].fd >= 0 && waiting[index].revents != 0)
                readSome(index);
        }
    }
    // On a busy machine the time can be over before all is read that has come.
    for (size_t index = 0; index < m_pipes.size(); ++index) {
        int left = 0;
        if (waiting[index].fd >= 0)
            ioctl(waiting[index].fd, FIONREAD, &left);
        while (left > 0 && poll(&waiting[index], 1, 0) > 0)
            left -= int(readSome(index));
    }
    {
        std::scoped_lock lock(lastingOutputs().mutex);
        handOn();
    }
    result.output = std::move(m_pipes[0].contents);
    result.errors = std::move(m_pipes[1].contents);
    return result;
}

void ChildOutput::handOn() const
{
    for (const auto& pipe : m_pipes) {
        if (pipe.reading)
            throwAwayWhatComes(FileDescriptor(fcntl(pipe.reading.number(), F_DUPFD_CLOEXEC, 0)));
    }
}

void ChildOutput::handOnAll()
{
    std::scoped_lock lock(lastingOutputs().mutex);
    for (const auto* output : lastingOutputs().outputs)
        output->handOn();
}

void ChildOutput::takeOver(qint64 process)
{
    for (const int standardOutput : { STDOUT_FILENO, STDERR_FILENO }) {
        const auto path
            = pathBytes(QStringLiteral("/proc/%1/fd/%2").arg(process).arg(standardOutput));
        struct stat file;
        struct stat access;
        // Pipes that a script has made itself have their reader, and can only be written to.
        if (stat(path.constData(), &file) != 0 || !S_ISFIFO(file.st_mode)
            || lstat(path.constData(), &access) != 0 || !(access.st_mode & S_IRUSR))
            continue;
        if (FileDescriptor reading(::open(path.constData(), O_RDONLY | O_CLOEXEC)); reading)
            throwAwayWhatComes(std::move(reading));
    }
}
