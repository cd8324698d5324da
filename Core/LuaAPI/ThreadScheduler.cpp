/*
 * Keeps the table of a plugin's tasks and their states, but resumes no coroutine itself: callers
 * report through setState and finish how far one has come. A task stays in the table after its end
 * until takeTask or cancelAll removes it. These two and finish also check whether the callbacks
 * that wait for idleness are due.
 */
#include "Core/LuaAPI/ThreadScheduler.h"

#include <algorithm>

QString threadTaskStateText(ThreadTaskState state)
{
    switch (state) {
    case ThreadTaskState::Pending: return "pending";
    case ThreadTaskState::Running: return "running";
    case ThreadTaskState::Suspended: return "suspended";
    case ThreadTaskState::Completed: return "completed";
    case ThreadTaskState::Failed: return "failed";
    case ThreadTaskState::Cancelled: return "cancelled";
    }
    Q_UNREACHABLE();
}

void ThreadTask::takeBack()
{
    // Emptied before the first call, so no undo runs twice even if one of them leads back here.
    // They run in the order of their names.
    for (const auto& [name, undo] : std::exchange(undos, {}))
        undo();
}

// For active tasks only: a second call would find Cancelled instead of Running and roll back a
// step that may still be going on.
void ThreadTask::cancel()
{
    work.reset();
    // The one that runs goes on until it waits, and may still finish what it has begun.
    if (std::exchange(state, ThreadTaskState::Cancelled) != ThreadTaskState::Running)
        takeBack();
}

std::shared_ptr<ThreadTask> ThreadScheduler::createTask(
    qint64 coroutineRef, const KeptContext& context)
{
    // Ids count up from 1 and are never given again, so an old id can't reach a newer task.
    auto task = std::make_shared<ThreadTask>(
        ThreadTask { .id = ++m_lastId, .coroutineRef = coroutineRef, .context = context });
    m_tasks[task->id] = task;
    return task;
}

std::shared_ptr<ThreadTask> ThreadScheduler::task(qint64 id) const
{
    const auto task = m_tasks.find(id);
    return task == m_tasks.end() ? nullptr : task->second;
}

std::shared_ptr<ThreadTask> ThreadScheduler::takeTask(qint64 id)
{
    const auto task = m_tasks.extract(id);
    callWhenIdle();
    return task ? task.mapped() : nullptr;
}

bool ThreadScheduler::cancelTask(qint64 id)
{
    const auto found = task(id);
    if (!found || !found->isActive())
        return false;
    found->cancel();
    return true;
}

std::vector<std::shared_ptr<ThreadTask>> ThreadScheduler::cancelAll()
{
    std::vector<std::shared_ptr<ThreadTask>> ended;
    // The table is emptied first, so undos that call the scheduler can't disturb the loop. Tasks
    // cancelled earlier are left out of the answer; completed and failed ones are in it.
    for (const auto& [id, task] : std::exchange(m_tasks, {})) {
        if (task->state == ThreadTaskState::Cancelled)
            continue;
        if (task->isActive())
            task->cancel();
        ended.push_back(task);
    }
    callWhenIdle();
    return ended;
}

bool ThreadScheduler::setState(ThreadTaskState state, qint64 id)
{
    const auto found = task(id);
    // A step that ends after its task was cancelled can't turn it into Completed.
    if (!found || found->state == ThreadTaskState::Cancelled)
        return false;
    found->state = state;
    return true;
}

std::shared_ptr<ThreadTask> ThreadScheduler::runningTask() const
{
    const auto found = std::ranges::find_if(
        m_tasks, [](const auto& entry) { return entry.second->state == ThreadTaskState::Running; });
    return found == m_tasks.end() ? nullptr : found->second;
}

int ThreadScheduler::activeCount() const
{
    return int(
        std::ranges::count_if(m_tasks, [](const auto& entry) { return entry.second->isActive(); }));
}

bool ThreadScheduler::wasAskedWithin(std::chrono::milliseconds time) const
{
    return std::chrono::steady_clock::now() - m_lastQuestion < time;
}

void ThreadScheduler::finish(const std::shared_ptr<ThreadTask>& task)
{
    // Has to be set before the check below, which would otherwise still count a suspended task as
    // busy.
    task->isFinished = true;
    task->work.reset();
    callWhenIdle();
}

void ThreadScheduler::whenIdle(std::function<void()> callback)
{
    m_idleCallbacks.push_back(std::move(callback));
    callWhenIdle();
}

void ThreadScheduler::callWhenIdle()
{
    const bool isIdle = std::ranges::all_of(m_tasks,
        [](const auto& entry) { return entry.second->isFinished || !entry.second->isActive(); });
    if (!isIdle)
        return;
    // A callback may call whenIdle again; the new one goes into the fresh list, not the one being
    // walked.
    for (const auto& callback : std::exchange(m_idleCallbacks, {}))
        callback();
}
