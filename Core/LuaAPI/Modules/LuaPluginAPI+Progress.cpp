#include "Core/Lua/KeptNames.h"
#include "Core/LuaAPI/HandleRegistry.h"
#include "Core/LuaAPI/LuaAPIModules.h"
#include "Core/LuaAPI/PluginCallback.h"
#include "Core/LuaAPI/PluginWork.h"
#include "Core/LuaAPI/ThreadScheduler.h"
#include "Core/UI/RemoteProgress.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Base/Values/UniqueId.h"

namespace {

const auto logTag = QStringLiteral("[LuaPluginAPI+Progress]");
const auto idKey = QStringLiteral("__progress_id");

/// A panel that the plugin hasn't closed, and whose cancel it hasn't heard of yet.
struct ActiveProgress {
    PluginCallback onCancel;
    /// The function may have returned, and a timer goes on.
    std::shared_ptr<const PluginWork> work;
};

HandleRegistry<ActiveProgress>& activeProgresses()
{
    static auto* registry = new HandleRegistry<ActiveProgress>({ .type = "ProgressHandle",
        .idKey = idKey,
        .logTag = logTag,
        .started = {},
        .stopped = {},
        .cleanedUp = {},
        .plural = "progress panels" });
    return *registry;
}

std::optional<QString> progressId(const LuaArguments& arguments)
{
    return arguments.options(0).text(idKey);
}

void closeProgress(qint64 plugin, const QString& id)
{
    if (activeProgresses().stop(plugin, id))
        RemoteProgress::shared().close(id);
}

/// The panel of a failed task would go as if the work were done.
void tellWhoeverWaits(const std::shared_ptr<LuaPluginAPI>& api,
    const std::shared_ptr<ThreadTask>& task, const QString& id)
{
    if (!api || !task || task->error.isEmpty() || !activeProgresses().find(api->number(), id))
        return;
    api->showFailure(LuaError::executionFailed(task->error));
    // Nobody needs to hear it again.
    task->isEndKnown = true;
}

/// A function opens a panel and leaves it to tasks. When one has failed and the others are over,
/// nobody would close it, and the plugin would count as working until the program ends.
void noteUse(LuaPluginAPI& api, const QString& id)
{
    const auto task = api.threadScheduler().runningTask();
    if (!task || task->undos.contains(id))
        return;
    task->undos[id] = [weak = api.weak_from_this(), failed = std::weak_ptr(task), id] {
        const auto api = weak.lock();
        const auto task = failed.lock();
        if (!api || !task || task->error.isEmpty())
            return;
        tellWhoeverWaits(api, task, id);
        api->threadScheduler().whenIdle(
            [plugin = api->number(), id] { closeProgress(plugin, id); });
    };
}

/// Many a function returns early and forgets its panel. Once no variable holds it any more, nobody
/// else could close it.
void closeWhenForgotten(LuaPluginAPI& api, const QString& id, std::chrono::milliseconds pause)
{
    api.queue()->postAfter(pause, [=, weak = api.weak_from_this()] {
        const auto api = weak.lock();
        if (!api || !activeProgresses().find(api->number(), id))
            return;
        const auto isHeld = Outcome<Value>::of(
            [&] { return api->engine().execute("return __progress.isHeld('" + id + "')"); });
        // Tasks show one for as long as they work, also without a variable.
        if (api->threadScheduler().activeCount() > 0 || !isHeld || isHeld.value() == Value(true))
            return closeWhenForgotten(*api, id, 2 * pause);
        api->noteOnce("A progress panel was still open. It needs panel:close(), also before an "
                      "early “return”");
        closeProgress(api->number(), id);
    });
}

LuaResult create(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto config = arguments.options(0);
    const auto title = config.shownText("title");
    if (!title) {
        Log::error(logTag, " create: missing title");
        return LuaResult::failure("Missing title in config");
    }
    const auto id = uniqueId();
    RemoteProgress::shared().show(id, *title, config.shownText("message").value_or(QString()),
        config.boolean("indeterminate").value_or(true),
        config.boolean("cancellable").value_or(false));
    api.noteProgress();
    const auto end = [plugin = api.number(), id] { closeProgress(plugin, id); };
    const std::shared_ptr<ActiveProgress> progress(new ActiveProgress {
        { config, "onCancel", logTag, api }, std::make_shared<PluginWork>(api.dialogs()) });
    api.addRunEnding(end, progress);
    // A task may fail after it has waited.
    if (const auto task = api.threadScheduler().runningTask()) {
        task->undos[id] = [weak = api.weak_from_this(), task = std::weak_ptr(task), id, end] {
            tellWhoeverWaits(weak.lock(), task.lock(), id);
            end();
        };
    } else {
        // Nobody else would close what a timer has opened before it failed.
        api.engine().addUndo(end);
    }
    closeWhenForgotten(api, id, std::chrono::seconds(2));
    return activeProgresses().add({ api.number(), id, api.queue() }, progress);
}

LuaResult update(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto id = progressId(arguments);
    const auto value = arguments.number(1);
    if (!id || !value)
        return LuaResult::failure("Invalid arguments for progress handle update");
    if (activeProgresses().find(api.number(), *id)) {
        noteUse(api, *id);
        RemoteProgress::shared().update(*id, *value, arguments.shownText(2));
    }
    return LuaResult::nothing();
}

LuaResult setMessage(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto id = progressId(arguments);
    const auto message = arguments.shownText(1);
    if (!id || !message)
        return LuaResult::failure("Invalid arguments for progress handle setMessage");
    if (activeProgresses().find(api.number(), *id)) {
        noteUse(api, *id);
        RemoteProgress::shared().setMessage(*id, *message);
    }
    return LuaResult::nothing();
}

LuaResult close(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto id = progressId(arguments);
    if (!id)
        return LuaResult::failure("Invalid arguments for progress handle close");
    closeProgress(api.number(), *id);
    // What comes next may be meant for the window behind it.
    MainQueue::sync([] {});
    return LuaResult::nothing();
}

LuaResult isCancelled(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto id = progressId(arguments);
    const auto progress = id ? activeProgresses().find(api.number(), *id) : nullptr;
    if (progress) {
        noteUse(api, *id);
        if (!RemoteProgress::shared().isCancelled(*id))
            return false;
    }
    // Many a task ends with an error then.
    if (const auto task = api.threadScheduler().runningTask())
        task->isEndKnown = true;
    if (!progress)
        return true;
    api.noteCancel();
    // Whoever takes it out tells the plugin, so that it hears of the cancel once.
    if (activeProgresses().stop(api.number(), *id)) {
        progress->onCancel.post();
        RemoteProgress::shared().close(*id);
    }
    return true;
}

/// Without its plugin nobody else could ever close a panel. It tells users that the work has ended,
/// unless they have wanted that.
void endAll(const LuaPluginAPI& api)
{
    const auto ids = activeProgresses().ids(api.number());
    const bool isWanted = !ids.isEmpty() && api.isSwitchedOff();
    for (const auto& id : ids) {
        if (isWanted)
            closeProgress(api.number(), id);
        else if (activeProgresses().stop(api.number(), id))
            RemoteProgress::shared().leaveToUser(id);
    }
}

void setup(LuaPluginAPI& api)
{
    api.registerHiddenFunctions(
        { { .name = "update", .handler = update }, { .name = "setMessage", .handler = setMessage },
            { .name = "close", .handler = close },
            { .name = "isCancelled", .handler = isCancelled } },
        "__progress");
    api.engine().execute(QString(keptNames) + R"lua(
        local panels = setmetatable({}, { __mode = "v" })
        local create = app.progress.create
        function app.progress.create(...)
            local panel, failure = create(...)
            if panel then panels[panel.__progress_id] = panel end
            return panel, failure
        end
        function __progress.isHeld(id)
            collectgarbage()
            return panels[id] ~= nil
        end
        __ProgressHandleMT = { __index = {
            update = function(self, value, message) return __progress.update(self, value, message) end,
            setMessage = function(self, message) return __progress.setMessage(self, message) end,
            close = function(self) return __progress.close(self) end,
            isCancelled = function(self) return __progress.isCancelled(self) end,
        } }
    )lua");
    api.addCleanupHandler([&api] { endAll(api); });
}

}

const LuaAPIModule& progressModule()
{
    static const LuaAPIModule module {
        .path = "app.progress",
        .functions = { { .name = "create", .handler = create } },
        .setup = setup,
    };
    return module;
}
