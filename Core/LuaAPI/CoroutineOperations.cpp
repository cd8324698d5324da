/*
 * Runs the coroutines of plugin tasks step by step. `planCoroutineStep` posts a step to the
 * plugin's queue, `runStep` resumes the coroutine there, and a request that it yields goes to
 * `carryOut`, which looks up the operation, checks its permission and starts it. The operation's
 * completion plans the next step with the results, until a step ends without a request or with an
 * error. The scheduler holds the state of each task, and every step asks it first whether the task
 * may still run.
 */
#include "Core/LuaAPI/CoroutineOperations.h"

#include "Core/Data/ShellEnvironment.h"
#include "Core/Logging/PluginLogger.h"
#include "Core/Lua/LuaArguments.h"
#include "Core/LuaAPI/CoroutineRequests.h"
#include "Core/LuaAPI/ShellAnswer.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Processes/ProcessRunner.h"
#include "Platform/Base/Queues/GlobalQueue.h"

#include <QRegularExpression>

namespace {

struct Operation {
    /// The module that offers it; none for `app.thread` itself.
    const char* module;
    // Null where no permission is needed; `refusal` then lets the operation through without
    // looking at the module.
    const char* permission;
    /// Starts the work without blocking the queue.
    std::function<void(LuaPluginAPI&, const Value& parameters, const CoroutineCompletion&)> start;
};

void sleep(LuaPluginAPI& api, const Value& parameters, const CoroutineCompletion& completion)
{
    // A missing or negative time becomes 0, which still goes through the queue.
    const auto time = std::max<qint64>(0, parameters["ms"].wholeNumber().value_or(0));
    api.queue()->postAfter(
        std::chrono::milliseconds(time), [completion] { completion(LuaResult::nothing()); });
}

/// Runs as the user, whatever the plugin's menu action may do.
void executeShell(LuaPluginAPI&, const Value& parameters, const CoroutineCompletion& completion)
{
    const auto command = parameters["command"].text().value_or(QString());
    const auto variables = LuaOptions(parameters, {}).textTable("env");
    // The process blocks its thread for up to 3600 seconds, an hour, so it must stay off the
    // plugin's queue. The completion is called on that thread too.
    GlobalQueue::post([command, variables, completion] {
        constexpr double timeout = 3600;
        const auto result = runProcessSync("/bin/bash", { "-c", command }, {},
            ShellEnvironment::buildEnvironment(variables), timeout);
        completion(shellAnswer(result.exitCode, result.stdout, result.stderr));
    });
}

/// Web requests need nothing of the plugin.
Operation webOperation(const char* module, const char* permission,
    void (*start)(const Value& parameters, const CoroutineCompletion& completion))
{
    return { module, permission,
        [start](LuaPluginAPI&, const Value& parameters, const CoroutineCompletion& completion) {
            start(parameters, completion);
        } };
}

const Operation* operationNamed(const QString& name)
{
    // Allocated once and not freed, so the pointers handed out below stay valid for threads that
    // still run while the program ends.
    static const auto& operations = *new QMap<QString, Operation> {
        { "sleep", { nullptr, nullptr, sleep } },
        { "shell.execute", { "app.shell", "shell", executeShell } },
        { "http.get", webOperation("app.http", "http", httpGetNonBlocking) },
        { "http.post", webOperation("app.http", "http", httpPostNonBlocking) },
        { "http.request", webOperation("app.http", "http", httpRequestNonBlocking) },
        { "http.download", webOperation("app.http", "http", httpDownloadNonBlocking) },
        { "http.upload", webOperation("app.http", "http", httpUploadNonBlocking) },
        { "network.externalIP", webOperation("app.network", "network", externalIPNonBlocking) },
    };
    const auto operation = operations.find(name);
    return operation == operations.end() ? nullptr : &*operation;
}

/// Plugin code can make requests of its own, so each is checked like a direct call.
std::optional<LuaResult> refusal(LuaPluginAPI& api, const Operation& operation)
{
    if (!operation.permission)
        return std::nullopt;
    // A gated module is refused right here with the error that names the permission. Otherwise the
    // plugin's API decides, and an empty answer means that the operation may start.
    if (api.gatedModules().contains(operation.module)) {
        return LuaResult::failure(
            QString(LuaPluginAPI::permissionDeniedPrefix) + operation.permission,
            LuaErrorCode::PermissionDenied);
    }
    return api.checkModuleAccess(operation.permission);
}

void carryOut(LuaPluginAPI& api, const LuaRequest& request, const CoroutineCompletion& completion)
{
    const auto* operation = operationNamed(request.operation);
    if (!operation) {
        Log::warning("[Thread] Unknown async op: ", request.operation);
        // Even an unknown operation completes, with no values. Without this the coroutine would
        // stay suspended forever. A refusal takes the same way and reaches the script as its
        // failure values.
        completion(LuaResult::nothing());
    } else if (const auto refused = refusal(api, *operation)) {
        completion(*refused);
    } else {
        operation->start(api, request.parameters, completion);
    }
}

/// Keeps the task's result, but not its coroutine: that is never resumed again.
void finish(LuaPluginAPI& api, const std::shared_ptr<ThreadTask>& task)
{
    api.engine().releaseCoroutine(task->coroutineRef);
    api.threadScheduler().finish(task);
}

/// Tells whoever waits for what the task was to bring. Others that look after the plugin's tasks
/// may still collect the failure, and go on without it.
void tellUnlessCollected(LuaPluginAPI& api, const std::shared_ptr<const ThreadTask>& task,
    const LuaError& error, bool isAwaited)
{
    constexpr auto pause = std::chrono::seconds(2);
    // Looks again every two seconds for as long as someone has asked the scheduler within that
    // time. Once it has been quiet, the error is told; if the scheduler no longer has the task,
    // nothing is.
    api.queue()->postAfter(pause, [=, weak = api.weak_from_this(), kept = api.keptAfterUpdate()] {
        const auto api = weak.lock();
        if (!api || !api->threadScheduler().task(task->id))
            return;
        if (api->threadScheduler().wasAskedWithin(pause))
            tellUnlessCollected(*api, task, error, isAwaited);
        else
            api->tellWhoeverWaits(error, task->context.loadedForm(), isAwaited);
    });
}

/// Requests to the web answer their failure as a text, before which `assert` puts the line of the
/// script. That says nothing to people.
LuaError withoutLine(const LuaError& error, const Value::List& answer)
{
    // With the answer (nil, "timed out") and the error "main.lua:12: timed out", what remains
    // before the failure is "main.lua:12: ", so only "timed out" is shown. An error with other
    // text around it stays as it is, and so does one after an answer whose second value is no
    // text.
    static const QRegularExpression line(R"(^[^\n:]+\.lua:\d+: $)");
    const auto failure = answer.value(1).text().value_or(QString());
    const bool isAnswer = !failure.isEmpty() && error.detail.endsWith(failure)
        && line.match(error.detail.chopped(failure.size())).hasMatch();
    return isAnswer ? LuaError::executionFailed(failure) : error;
}

void runStep(LuaPluginAPI& api, const std::shared_ptr<ThreadTask>& task, const Value::List& values)
{
    auto& scheduler = api.threadScheduler();
    // A task can have ended while its step was waiting in the queue. It is then finished without
    // resuming its coroutine.
    if (!scheduler.setState(ThreadTaskState::Running, task->id))
        return finish(api, task);
    LuaEngine::Step step {};
    try {
        task->context.run(
            api, [&] { step = api.engine().resumeCoroutine(task->coroutineRef, values); });
    } catch (const LuaError& error) {
        PluginLogger::shared().error(api.pluginId(),
            "Task " + QString::number(task->id)
                + " failed: " + api.withOrigin(api.explained(error).text()));
        task->error = error.text();
        // Once true it stays true: one awaited step is enough for the whole task.
        task->isAwaited = task->isAwaited || api.wasAnswered();
        task->takeBack();
        // `values` is what the coroutine was resumed with, so it holds the web answer that the
        // script may have passed to `assert`.
        tellUnlessCollected(
            api, task, withoutLine(error, values), task->isAwaited && !task->isEndKnown);
        scheduler.setState(ThreadTaskState::Failed, task->id);
        return finish(api, task);
    }
    task->isAwaited = task->isAwaited || api.wasAnswered();
    const auto state = step.isFinished ? ThreadTaskState::Completed : ThreadTaskState::Suspended;
    // It has cancelled itself, and no step will follow.
    if (!scheduler.setState(state, task->id) && !step.isFinished)
        task->takeBack();
    // Nothing would resume a coroutine that waits for no request, so the task ends here with the
    // value of this step.
    if (!step.request) {
        task->result = step.value;
        return finish(api, task);
    }
    // The completion may come on another thread. It touches no Lua state itself, but only plans
    // the next step, and does nothing if the plugin's API is gone.
    carryOut(api, *step.request,
        [weak = api.weak_from_this(), kept = api.keptAfterUpdate(), task](const LuaResult& result) {
            if (const auto api = weak.lock())
                planCoroutineStep(*api, task, result.results());
        });
}

}

void planCoroutineStep(
    LuaPluginAPI& api, const std::shared_ptr<ThreadTask>& task, const Value::List& values)
{
    // Posts even when called on the queue itself. An operation that completes at once therefore
    // doesn't run the next step inside the current one, before `runStep` has returned.
    api.queue()->post([weak = api.weak_from_this(), kept = api.keptAfterUpdate(), task, values] {
        if (const auto api = weak.lock())
            runStep(*api, task, values);
    });
}
