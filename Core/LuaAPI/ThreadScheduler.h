#pragma once

#include "Core/LuaAPI/KeptContext.h"
#include "Platform/Base/Values/Value.h"

#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <vector>

class PluginWork;

enum class ThreadTaskState { Pending, Running, Suspended, Completed, Failed, Cancelled };
/// "pending" and so on, as plugins read it.
QString threadTaskStateText(ThreadTaskState state);

/// A coroutine that `app.thread` runs.
struct ThreadTask {
    /// Counts among the tasks that a plugin may have at a time.
    bool isActive() const { return state <= ThreadTaskState::Suspended; }
    /// Its result can be collected. A plain yield ends a task, although it stays suspended.
    bool hasEnded() const { return isFinished || !isActive(); }
    void cancel();
    /// Closes and rolls back what it has only begun.
    void takeBack();

    const qint64 id;
    const qint64 coroutineRef;
    const KeptContext context;
    ThreadTaskState state = ThreadTaskState::Pending;
    /// What the coroutine returned or, with a plain yield, ended with.
    Value result = {};
    QString error = {};
    /// For when it fails or is cancelled.
    std::map<QString, std::function<void()>> undos = {};
    /// No step will follow.
    bool isFinished = false;
    /// Until it has ended.
    std::shared_ptr<const PluginWork> work = {};
    /// People have asked for it or answered it, and are to read why it fails.
    bool isAwaited = false;
    /// They have cancelled it or read that already.
    bool isEndKnown = false;
};

/// The coroutine tasks of one plugin. It belongs to the plugin's queue, where all steps run too, so
/// no task moves on while a function of the plugin waits.
class ThreadScheduler {
public:
    std::shared_ptr<ThreadTask> createTask(qint64 coroutineRef, const KeptContext& context);
    /// None for an id that isn't in the table.
    std::shared_ptr<ThreadTask> task(qint64 id) const;
    /// The one whose step runs now.
    std::shared_ptr<ThreadTask> runningTask() const;
    /// Removes it from the table.
    std::shared_ptr<ThreadTask> takeTask(qint64 id);
    /// False when it isn't there or has ended. Its coroutine is never resumed again.
    bool cancelTask(qint64 id);
    /// Empties the table; answers the tasks whose coroutines are to be released.
    std::vector<std::shared_ptr<ThreadTask>> cancelAll();
    /// False when the task is cancelled or gone.
    bool setState(ThreadTaskState state, qint64 id);
    int activeCount() const;
    /// The plugin has asked how its tasks are.
    void noteQuestion() { m_lastQuestion = std::chrono::steady_clock::now(); }
    bool wasAskedWithin(std::chrono::milliseconds time) const;
    void finish(const std::shared_ptr<ThreadTask>& task);

    /// Calls once, as soon as no task is going to do anything more.
    void whenIdle(std::function<void()> callback);

private:
    void callWhenIdle();

    std::map<qint64, std::shared_ptr<ThreadTask>> m_tasks;
    qint64 m_lastId = 0;
    std::chrono::steady_clock::time_point m_lastQuestion;
    std::vector<std::function<void()>> m_idleCallbacks;
};
