#include "Platform/Base/Queues/MainSequence.h"

#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Base/Queues/TaskRunner.h"

void MainSequence::post(std::function<void()> task)
{
    {
        std::scoped_lock lock(m_state->mutex);
        m_state->tasks.push_back(std::move(task));
        if (std::exchange(m_state->isRunning, true))
            return;
    }
    MainQueue::post([state = m_state] { runNext(state); });
}

void MainSequence::runNext(const std::shared_ptr<State>& state)
{
    std::function<void()> task;
    {
        std::scoped_lock lock(state->mutex);
        task = std::move(state->tasks.front());
        state->tasks.pop_front();
    }
    runTask(task);
    {
        std::scoped_lock lock(state->mutex);
        if (state->tasks.empty()) {
            state->isRunning = false;
            return;
        }
    }
    MainQueue::post([state] { runNext(state); });
}
