#include "Platform/Base/Processes/ProcessRunner.h"

#include "Platform/Base/Queues/Answer.h"
#include "Platform/Base/Queues/GlobalQueue.h"
#include "Platform/Base/Queues/TimeLimit.h"

#include <algorithm>
#include <csignal>

namespace {

std::optional<QString> decoded(const QByteArray& bytes)
{
    return bytes.isValidUtf8() ? std::optional(QString::fromUtf8(bytes)) : std::nullopt;
}

ProcessResult resultOf(const ChildProcess::Result& result)
{
    // Otherwise a part of the output would pass for all of it: a child may end well nevertheless.
    if (result.isOutputCut)
        return { -1, decoded(result.output), ChildProcess::cutOutputText() };
    return { result.exitCode, decoded(result.output), decoded(result.errors) };
}

}

ProcessResult::ProcessResult(
    qint64 exitCode, std::optional<QString> stdout, std::optional<QString> stderr)
    : exitCode(exitCode)
    , stdout(std::move(stdout))
    , stderr(std::move(stderr))
{
    QStringList texts;
    for (const auto& text : { this->stdout, this->stderr }) {
        if (text && !text->isEmpty())
            texts.append(*text);
    }
    if (!texts.isEmpty())
        output = texts.join('\n');
}

bool Process::isRunning() const
{
    std::scoped_lock lock(m_mutex);
    return m_child && m_child->isRunning();
}

bool Process::hasEnded() const
{
    std::scoped_lock lock(m_mutex);
    return m_child && !m_child->isRunning();
}

bool Process::includes(qint64 process) const
{
    std::scoped_lock lock(m_mutex);
    return m_child && m_child->includes(process);
}

void Process::terminate()
{
    std::scoped_lock lock(m_mutex);
    m_isTerminated = true;
    if (m_child)
        m_child->terminate();
}

void Process::terminateTree()
{
    std::scoped_lock lock(m_mutex);
    m_isTerminated = true;
    // What it leaves behind in the background is meant to stay.
    if (m_child)
        m_child->terminateTree();
}

void Process::start(ChildProcess::Completion completion)
{
    std::unique_lock lock(m_mutex);
    if (m_isTerminated) {
        GlobalQueue::post(
            [completion = std::move(completion)] { completion({ .exitCode = SIGTERM }); });
        return;
    }
    // The way into its folder may never end, and others ask about the process meanwhile.
    lock.unlock();
    auto child = ChildProcess::start(std::move(m_options), std::move(completion));
    lock.lock();
    m_child = std::move(child);
    if (m_isTerminated)
        m_child->terminateTree();
}

void startProcess(const std::shared_ptr<Process>& process, ProcessCompletion completion)
{
    try {
        process->start([completion](const ChildProcess::Result& result) {
            if (completion)
                completion(resultOf(result));
        });
    } catch (const AppError& error) {
        const auto result = ProcessResult::failure("Failed to launch: " + error.text());
        // Never from inside this call: the caller may hold a lock that the completion takes.
        if (completion)
            GlobalQueue::post([completion, result] { completion(result); });
    }
}

std::shared_ptr<Process> runProcess(const QString& program, const QStringList& arguments,
    const std::optional<QString>& workingDirectory,
    const std::optional<QMap<QString, QString>>& environment, bool echoOutput,
    ProcessCompletion completion)
{
    const auto process = std::make_shared<Process>(ChildProcess::Options {
        .program = program,
        .arguments = arguments,
        .workingDirectory = workingDirectory,
        .environment = environment,
        .capturesOutput = echoOutput,
        .endsWith = ChildProcess::Options::EndsWith::Process,
    });
    startProcess(process, std::move(completion));
    return process;
}

ProcessResult runProcessSync(const QString& program, const QStringList& arguments,
    const std::optional<QString>& workingDirectory,
    const std::optional<QMap<QString, QString>>& environment, std::optional<double> timeout)
{
    const Answer<ProcessResult> answer;
    const auto process = runProcess(program, arguments, workingDirectory, environment, true,
        [answer](const ProcessResult& result) { answer.give(result); });
    if (!timeout)
        return answer.wait();

    // Longer than anybody waits, and far from an overflow.
    constexpr double longest = 1e9;
    const std::chrono::duration<double> limit(std::clamp(*timeout, 0.0, longest));
    if (const auto result = answer.wait(std::chrono::ceil<std::chrono::milliseconds>(limit)))
        return *result;
    if (answer.give(ProcessResult::failure(TimeLimit::text(*timeout))))
        process->terminateTree();
    return answer.wait();
}
