#include "Core/Actions/ScriptExecutionService.h"

#include "Core/Actions/HelperCall.h"
#include "Core/Data/ShellEnvironment.h"
#include "Core/Data/StoredTexts.h"
#include "Core/IPC/XPCConnectionManager.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Processes/ProcessEnvironment.h"
#include "Platform/Base/Processes/ProcessFacts.h"
#include "Platform/Base/Processes/ProcessRunner.h"
#include "Platform/Base/Queues/GlobalQueue.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Base/SystemError.h"
#include "Platform/Base/Values/UniqueId.h"
#include "TevoltaHelper/Protocol/RootHelperProtocol.h"

#include <atomic>
#include <csignal>
#include <functional>

namespace {

constexpr int notStarted = -1;

/// The inherited environment with these values written over it.
ScriptExecutionService::Environment childEnvironment(
    const std::optional<ScriptExecutionService::Environment>& values)
{
    auto environment = ProcessEnvironment::all();
    if (values)
        environment.insert(*values);
    return environment;
}

QString directOutput(const ChildProcess::Result& result)
{
    auto output = QString::fromUtf8(result.output);
    if (!result.errors.isEmpty())
        output += "\n[stderr]\n" + QString::fromUtf8(result.errors);
    if (result.isOutputCut)
        output.prepend(ChildProcess::cutOutputText() + "\n\n");
    return output;
}

std::optional<QString> helperOutput(
    const std::optional<QString>& output, const std::optional<QString>& errors)
{
    QStringList parts { output.value_or(QString()), errors.value_or(QString()) };
    parts.removeAll(QString());
    return parts.isEmpty() ? std::nullopt : std::optional(parts.join('\n'));
}

class OwnScript : public ScriptRun {
public:
    explicit OwnScript(std::shared_ptr<Process> process)
        : m_process(std::move(process))
    {
    }

    bool hasEnded() const override { return m_process->hasEnded(); }
    bool includes(qint64 process) const override { return m_process->includes(process); }
    void terminate() override { m_process->terminateTree(); }
    bool mayOutliveThisProgram() const override { return m_process->isRunning(); }

private:
    const std::shared_ptr<Process> m_process;
};

/// The helper knows it by the name of its task.
class RootScript : public ScriptRun {
public:
    const QString taskId = uniqueId();
    std::atomic<bool> isCalledOff = false;

    /// Its end comes together with its last words.
    bool hasEnded() const override { return false; }
    /// Only the helper knows its processes. Hardly anything else of root begins meanwhile.
    bool includes(qint64 process) const override
    {
        const auto start = ProcessFacts::startTime(process);
        // Starts are known to a hundredth of a second, so one may seem to have been earlier.
        return start && ProcessFacts::isOfRoot(process)
            && ProcessFacts::dateOf(*start).addMSecs(10) >= m_start;
    }

    void terminate() override
    {
        isCalledOff = true;
        callOffHelper(taskId);
    }
    /// The helper ends it.
    bool mayOutliveThisProgram() const override { return false; }

private:
    const QDateTime m_start = QDateTime::currentDateTime();
};

QString whyNotStarted(const std::exception& error)
{
    const auto* systemError = dynamic_cast<const SystemError*>(&error);
    // As with the names of 20,000 photos.
    if (systemError && systemError->code() == E2BIG)
        return localized("程序一次接收不了这么多内容。请减少文件的数量，分几次进行。");
    return "Execution error: " + errorText(error);
}

/// Reply, broken link and missing proxy may all report; only the first counts.
ScriptExecutionService::Completion once(ScriptExecutionService::Completion completion)
{
    auto isDelivered = std::make_shared<std::atomic<bool>>(false);
    return [isDelivered, completion = std::move(completion)](
               qint64 status, const std::optional<QString>& output) {
        if (!isDelivered->exchange(true))
            completion(status, output);
    };
}

}

std::shared_ptr<ScriptRun> ScriptExecutionService::execute(const QString& launchPath,
    const std::optional<QString>& workingDirectory, const std::optional<QStringList>& arguments,
    Completion completion)
{
    return execute(launchPath, workingDirectory, arguments, ShellEnvironment::buildEnvironment(),
        QStringLiteral("normal"), std::move(completion));
}

DirectScriptExecutor& DirectScriptExecutor::shared()
{
    static auto* executor = new DirectScriptExecutor;
    return *executor;
}

std::shared_ptr<ScriptRun> DirectScriptExecutor::execute(const QString& launchPath,
    const std::optional<QString>& workingDirectory, const std::optional<QStringList>& arguments,
    const std::optional<Environment>& environment, const QString& privilege, Completion completion)
{
    Log::info("[DirectScriptExecutor] Executing script: ", launchPath, ", privilege=", privilege);
    if (privilege == ExecPrivilege::root) {
        Log::info("[DirectScriptExecutor] Root privilege requested, delegating to RootHelper");
        return XPCScriptExecutor::shared().execute(
            launchPath, workingDirectory, arguments, environment, privilege, std::move(completion));
    }

    auto process = std::make_shared<Process>(ChildProcess::Options {
        .program = launchPath,
        .arguments = arguments.value_or(QStringList()),
        .workingDirectory = workingDirectory,
        .environment = childEnvironment(environment),
        // The terminal that started us would stop a `sudo` that asks there for a password.
        .leads = ChildProcess::Options::Leads::Session,
        .endsWith = ChildProcess::Options::EndsWith::Process,
    });
    const auto report = [completion = std::move(completion)](qint64 status, const QString& output) {
        MainQueue::post([completion, status, output] { completion(status, output); });
    };
    GlobalQueue::post([process, report] {
        try {
            process->start([report](const ChildProcess::Result& result) {
                Log::info("[DirectScriptExecutor] Execution completed: status=", result.exitCode);
                report(result.exitCode, directOutput(result));
            });
        } catch (const std::exception& error) {
            Log::error("[DirectScriptExecutor] Execution error: ", error);
            report(-1, whyNotStarted(error));
        }
    });
    return std::make_shared<OwnScript>(process);
}

XPCScriptExecutor& XPCScriptExecutor::shared()
{
    static auto* executor = new XPCScriptExecutor;
    return *executor;
}

std::shared_ptr<ScriptRun> XPCScriptExecutor::execute(const QString& launchPath,
    const std::optional<QString>& workingDirectory, const std::optional<QStringList>& arguments,
    const std::optional<Environment>&, const QString&, Completion completion)
{
    Log::info("[XPCScriptExecutor] Executing script via RootHelper: ", launchPath);
    const auto report = once(std::move(completion));

    const auto linkBroke = [report](const std::exception_ptr& error) {
        Log::error("[XPCScriptExecutor] Helper unreachable: ", error);
        report(-1, errorText(error));
    };
    const auto reply = [=](const std::shared_ptr<RootHelperProtocol>& helper, qint64 status,
                           const std::optional<QString>& output,
                           const std::optional<QString>& errors) {
        Log::info("[XPCScriptExecutor] Helper execution completed: status=", status);
        auto text = helperOutput(output, errors);
        // As with names from old archives. Else it would seem that the script has written nothing.
        if (status != notStarted && !(output && errors))
            text = helperOutput(text, localized("有些输出不是 UTF-8 编码，无法显示。"));
        if (status != notStarted || !workingDirectory)
            return report(status, text);
        // Some shares let only the user in who has connected them.
        helper->listDirectoryAtPath(*workingDirectory, [=](const Outcome<QStringList>& names) {
            const auto reason
                = names ? std::nullopt : std::optional(errorText(failureOfHelper(names.error())));
            report(status, helperOutput(text, reason));
        });
    };
    const auto script = std::make_shared<RootScript>();
    XPCConnectionManager::shared().getHelperProxy(
        linkBroke, [=](const Outcome<std::shared_ptr<RootHelperProtocol>>& proxy) {
            if (!proxy) {
                Log::error("[XPCScriptExecutor] Helper connection failed: ", proxy.error());
                report(-1, proxy.errorText());
            } else if (!proxy.value()) {
                Log::error("[XPCScriptExecutor] Helper proxy is nil");
                report(-1, QStringLiteral("XPC Helper proxy is nil"));
            } else if (script->isCalledOff) {
                report(SIGTERM, std::nullopt);
            } else {
                proxy.value()->launchTaskWithTaskId(script->taskId, launchPath, workingDirectory,
                    arguments, ShellEnvironment::forRoot(ShellEnvironment::buildEnvironment()),
                    true, std::bind_front(reply, proxy.value()));
            }
        });
    return script;
}
