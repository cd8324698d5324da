#include "Core/LuaAPI/CoroutineOperations.h"
#include "Core/LuaAPI/LuaAPIModules.h"
#include "Core/LuaAPI/LuaPluginAPI.h"
#include "Core/LuaAPI/PluginWork.h"
#include "Core/LuaAPI/ThreadScheduler.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/WaitUntil.h"

using std::chrono::milliseconds;

namespace {

constexpr int maximumActiveTasks = 16;
// Longer than any program runs; a clock couldn't count more.
constexpr milliseconds longestWait = std::chrono::years(1);

/// Part of a millisecond counts as a whole one. 0 without a number.
milliseconds timeArgument(const LuaArguments& arguments, qsizetype index)
{
    using Time = std::chrono::duration<double, std::milli>;
    const Time given(arguments.number(index).value_or(0));
    return given > Time(0) ? std::chrono::ceil<milliseconds>(std::min<Time>(given, longestWait))
                           : milliseconds(0);
}

milliseconds timeLimit(const LuaArguments& arguments)
{
    const auto given = timeArgument(arguments, 1);
    return given > milliseconds(0) ? given : milliseconds(60000);
}

/// Holds the plugin's queue, until the plugin is to be unloaded at the latest.
void pause(LuaPluginAPI& api, milliseconds time)
{
    waitUntil(time, [&] { return api.engine().stopsWork(); });
}

/// The elements that are task ids.
QList<qint64> taskIds(const Value::List& list)
{
    QList<qint64> ids;
    for (const auto& item : list) {
        if (const auto id = item.integer())
            ids.append(*id);
    }
    return ids;
}

/// Takes a task out of the table; answers its result.
Value collect(LuaPluginAPI& api, qint64 id)
{
    const auto task = api.threadScheduler().takeTask(id);
    if (!task)
        return {};
    api.engine().releaseCoroutine(task->coroutineRef);
    return task->result;
}

LuaResult create(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto function = arguments.function(0);
    if (!function) {
        Log::error("[Thread] create: first argument must be a function");
        return LuaResult::failure("First argument must be a function");
    }
    auto& scheduler = api.threadScheduler();
    if (scheduler.activeCount() >= maximumActiveTasks) {
        Log::error("[Thread] Too many active coroutines (limit: 16)");
        return LuaResult::failure("Too many active coroutines (limit: 16)");
    }
    const auto task
        = scheduler.createTask(api.engine().createCoroutine(*function), KeptContext(api));
    task->work = PluginWork::leftToLater(api);
    task->isAwaited = task->work != nullptr;
    planCoroutineStep(api, task);
    return task->id;
}

LuaResult wait(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto [id] = arguments.all<qint64>("Missing task ID");
    const auto task = api.threadScheduler().task(id);
    if (!task) {
        Log::error("[Thread] wait: task ", id, " not found");
        return LuaResult::failure("Task " + QString::number(id) + " not found");
    }
    if (!task->hasEnded()) {
        // Its next step would need the very queue that waits here.
        Log::error("[Thread] wait: DEADLOCK — app.thread.wait(", id,
            ") called on pluginExecutionQueue before the task had ended.");
        return LuaResult::failure("Cannot wait for thread on plugin execution queue (deadlock)."
                                  " Ask app.thread.status until the task has ended.");
    }
    const auto result = collect(api, id);
    return task->state == ThreadTaskState::Failed ? LuaResult::failure(task->error)
                                                  : LuaResult(result);
}

LuaResult waitAll(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto list = arguments.list(0);
    if (!list)
        return Value::List();
    const auto end = std::chrono::steady_clock::now() + timeLimit(arguments);
    Value::List results;
    for (const auto id : taskIds(*list)) {
        const auto task = api.threadScheduler().task(id);
        if (task && !task->hasEnded()) {
            if (std::chrono::steady_clock::now() >= end) {
                Log::warning(
                    "[Thread] Task ", id, " wait timed out in waitAll (total timeout exhausted)");
                results.append(task->result);
                continue;
            }
            Log::error("[Thread] waitAll: DEADLOCK DETECTED — app.thread.waitAll called on"
                       " pluginExecutionQueue.");
            pause(api, std::chrono::ceil<milliseconds>(end - std::chrono::steady_clock::now()));
            Log::warning("[Thread] Task ", id, " wait timed out in waitAll");
        }
        results.append(collect(api, id));
    }
    return results;
}

LuaResult waitAny(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto [list] = arguments.all<Value::List>("Missing task IDs");
    const auto ids = taskIds(list);
    const auto first = [&](auto fits) {
        return std::ranges::find_if(
            ids, [&](qint64 id) { return fits(api.threadScheduler().task(id)); });
    };
    // A task that is gone or cancelled wins only when no other has ended.
    auto winner = first([](const auto& task) {
        return task && task->hasEnded() && task->state != ThreadTaskState::Cancelled;
    });
    if (winner == ids.end())
        winner = first([](const auto& task) { return !task || task->hasEnded(); });
    if (winner == ids.end()) {
        pause(api, timeLimit(arguments));
        return LuaResult::failure("All tasks timed out");
    }
    return Value::dictionary({ { "tid", *winner }, { "result", collect(api, *winner) } });
}

LuaResult cancel(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto [id] = arguments.all<qint64>("Missing task ID");
    if (!api.threadScheduler().cancelTask(id))
        return false;
    collect(api, id);
    return true;
}

void endAll(LuaPluginAPI& api)
{
    for (const auto& task : api.threadScheduler().cancelAll())
        api.engine().releaseCoroutine(task->coroutineRef);
}

LuaResult cancelAll(LuaPluginAPI& api, const LuaArguments&)
{
    endAll(api);
    return LuaResult::nothing();
}

LuaResult status(LuaPluginAPI& api, const LuaArguments& arguments)
{
    api.threadScheduler().noteQuestion();
    const auto task = api.threadScheduler().task(arguments.integer(0).value_or(0));
    return task ? Value(threadTaskStateText(task->state)) : Value();
}

LuaResult sleep(LuaPluginAPI& api, const LuaArguments& arguments)
{
    if (!arguments.number(0))
        return LuaResult::nothing();
    const auto time = timeArgument(arguments, 0);
    if (api.isInCoroutine())
        return LuaResult::request("sleep", { { "ms", qint64(time.count()) } });
    pause(api, time);
    return LuaResult::nothing();
}

LuaResult activeCount(LuaPluginAPI& api, const LuaArguments&)
{
    api.threadScheduler().noteQuestion();
    return api.threadScheduler().activeCount();
}

/// Lets Lua code of the application make requests of its own.
void setup(LuaPluginAPI& api)
{
    const auto yieldAsync = [&api](const LuaArguments& arguments) -> LuaResult {
        if (arguments.count() == 0)
            return LuaResult::nothing();
        const auto operation = arguments.value(0)["__async_op"].text();
        if (operation && api.isInCoroutine())
            return LuaResult::request(*operation, arguments.table(0).value());
        return arguments.value(0);
    };
    api.engine().registerTable("__app_thread", { { "yield_async", yieldAsync } });
    api.addCleanupHandler([weak = api.weak_from_this()] {
        if (const auto api = weak.lock())
            endAll(*api);
    });
}

}

ThreadScheduler& LuaPluginAPI::threadScheduler()
{
    if (!m_threadScheduler)
        m_threadScheduler = std::make_shared<ThreadScheduler>();
    return *m_threadScheduler;
}

const LuaAPIModule& threadModule()
{
    static const LuaAPIModule module {
        .path = "app.thread",
        .functions = {
            { .name = "create", .handler = create },
            { .name = "wait", .handler = wait },
            { .name = "waitAll", .handler = waitAll },
            { .name = "waitAny", .handler = waitAny },
            { .name = "cancel", .handler = cancel, .failureValue = false },
            { .name = "cancelAll", .handler = cancelAll },
            { .name = "status", .handler = status },
            { .name = "sleep", .handler = sleep },
            { .name = "activeCount", .handler = activeCount },
        },
        .setup = setup,
    };
    return module;
}
