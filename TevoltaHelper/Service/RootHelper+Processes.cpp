#include "Platform/Base/Processes/ProcessRunner.h"
#include "Platform/Base/Queues/GlobalQueue.h"
#include "Platform/Base/Values/UniqueId.h"
#include "TevoltaHelper/Service/LongWork.h"
#include "TevoltaHelper/Service/RootHelper.h"

#include <mutex>

struct RootHelper::RunningTasks {
    // Guards the look at the table only, never a start, a signal or a reply.
    std::mutex taskLock;
    QMap<QString, std::shared_ptr<Process>> runningTasks;
};

RootHelper::RootHelper(Homes homes)
    : m_homes(std::move(homes))
    , m_tasks(std::make_shared<RunningTasks>())
{
}

void RootHelper::launchAtPath(const QString& path, std::optional<QString> workingDirectory,
    std::optional<QStringList> arguments, std::optional<TextDictionary> environment,
    bool echoOutput, LaunchReply reply)
{
    launchTaskWithTaskId(
        uniqueId(), path, workingDirectory, arguments, environment, echoOutput, reply);
}

void RootHelper::launchTaskWithTaskId(const QString& taskId, const QString& path,
    std::optional<QString> workingDirectory, std::optional<QStringList> arguments,
    std::optional<TextDictionary> environment, bool echoOutput, LaunchReply reply)
{
    const auto process = std::make_shared<Process>(ChildProcess::Options {
        .program = path,
        .arguments = arguments.value_or(QStringList()),
        .workingDirectory = workingDirectory,
        .environment = environment,
        .capturesOutput = echoOutput,
        // What a script leaves in the background runs on.
        .endsWith = ChildProcess::Options::EndsWith::Process,
    });
    {
        std::scoped_lock lock(m_tasks->taskLock);
        m_tasks->runningTasks.insert(taskId, process);
    }
    const auto ended = [tasks = m_tasks, taskId, process, reply](const ProcessResult& result) {
        {
            std::scoped_lock lock(tasks->taskLock);
            // A newer task with this id stays.
            if (tasks->runningTasks.value(taskId) == process)
                tasks->runningTasks.remove(taskId);
        }
        reply(result.exitCode, result.stdout, result.stderr);
    };
    // The way into its folder may never end, and the next call may be the one that cancels it.
    GlobalQueue::post([process, ended] { startProcess(process, ended); });
}

void RootHelper::cancelTaskWithTaskId(const QString& taskId, Reply<> reply)
{
    std::shared_ptr<Process> process;
    {
        std::scoped_lock lock(m_tasks->taskLock);
        process = m_tasks->runningTasks.take(taskId);
    }
    if (process)
        process->terminateTree();
    LongWork::callOff(taskId);
    reply();
}
