#pragma once

#include "Platform/Base/Processes/ChildProcess.h"

#include <mutex>

/// How a child process ended and what it wrote.
struct ProcessResult {
    ProcessResult(qint64 exitCode, std::optional<QString> stdout, std::optional<QString> stderr);
    /// A run that failed before or beside the child.
    static ProcessResult failure(const QString& message) { return { -1, std::nullopt, message }; }

    /// The exit status, the number of the signal that ended the child, or -1.
    qint64 exitCode;
    /// Both outputs, as far as there is any.
    std::optional<QString> output;
    /// Absent when the bytes aren't UTF-8.
    std::optional<QString> stdout;
    std::optional<QString> stderr;
};

/// Runs once, on a background thread.
using ProcessCompletion = std::function<void(const ProcessResult&)>;

/// A child process that is configured first and started later.
class Process {
public:
    explicit Process(ChildProcess::Options options)
        : m_options(std::move(options))
    {
    }

    /// Once. Throws when the program can't be started; the completion then never runs.
    void start(ChildProcess::Completion completion);

    bool isRunning() const;
    bool hasEnded() const;
    /// Is this other process a part of it?
    bool includes(qint64 process) const;
    /// Sends SIGTERM to the process; one that hasn't started yet never does, and reports the same.
    void terminate();
    /// Ends everything that it has started, too, while it runs itself.
    void terminateTree();

private:
    ChildProcess::Options m_options;
    mutable std::mutex m_mutex;
    std::shared_ptr<ChildProcess> m_child;
    bool m_isTerminated = false;
};

/// Starts it; a failure is reported like a result.
void startProcess(const std::shared_ptr<Process>& process, ProcessCompletion completion = {});

/// Ends with the program itself: what a shell has left in the background runs on. Without
/// `echoOutput` the child writes to this program's own outputs.
std::shared_ptr<Process> runProcess(const QString& program, const QStringList& arguments = {},
    const std::optional<QString>& workingDirectory = {},
    const std::optional<QMap<QString, QString>>& environment = {}, bool echoOutput = true,
    ProcessCompletion completion = {});

/// Blocks until the result is known. When the time limit (in seconds) passes, the process and
/// what it has started are told to end.
ProcessResult runProcessSync(const QString& program, const QStringList& arguments = {},
    const std::optional<QString>& workingDirectory = {},
    const std::optional<QMap<QString, QString>>& environment = {},
    std::optional<double> timeout = {});
