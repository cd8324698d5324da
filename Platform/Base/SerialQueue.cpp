/*
 * Runs tasks in order of their due time on a detached std::thread that shares the State with the
 * queue object. The public methods hand an Entry to add, which stores it under the mutex and wakes
 * run; run releases the mutex while a task works and puts repeating entries back. Closing the
 * queue lets the thread finish what was due by then and doesn't wait for it.
 */
#include "Platform/Base/SerialQueue.h"

#include "Platform/Base/TaskRunner.h"

#include <atomic>
#include <condition_variable>
#include <map>
#include <mutex>
#include <thread>

using Time = std::chrono::steady_clock::time_point;

namespace {

struct Entry {
    std::function<void()> task;
    // Shared with the Disposable, which holds the flag alone. A cancelled entry therefore stays in
    // the map, with its captures, until it is due and run drops it.
    std::shared_ptr<std::atomic<bool>> isCancelled;
    std::chrono::milliseconds interval {};
};

}

struct SerialQueue::State {
    explicit State(QString label) : label(std::move(label)) { }

    Disposable add(Time due, Entry entry)
    {
        // Callers leave the flag empty; it must be filled before the entry is moved into the map,
        // as run reads it unchecked.
        entry.isCancelled = std::make_shared<std::atomic<bool>>(false);
        Disposable end([isCancelled = entry.isCancelled] { *isCancelled = true; });
        {
            std::scoped_lock lock(mutex);
            entries.emplace(due, std::move(entry));
        }
        wakeUp.notify_one();
        return end;
    }

    void run()
    {
        std::unique_lock lock(mutex);
        while (true) {
            // After the queue has gone only immediate work is still done.
            if (entries.empty() || (isClosed && entries.begin()->first > closedAt)) {
                if (isClosed)
                    return;
                wakeUp.wait(lock);
                continue;
            }
            // Copied, as the entry is moved out and erased before the next tick is worked out from
            // it.
            const auto due = entries.begin()->first;
            if (due > std::chrono::steady_clock::now()) {
                wakeUp.wait_until(lock, due);
                continue;
            }
            auto entry = std::move(entries.begin()->second);
            entries.erase(entries.begin());
            lock.unlock();
            if (!*entry.isCancelled)
                runTask(entry.task);
            lock.lock();
            if (entry.interval.count() > 0 && !*entry.isCancelled && !isClosed) {
                // A tick in time keeps to the schedule, a late one starts it anew. With due 0 and
                // interval 100 ms, a task that ends at 80 runs next at 100; one that ends at 130
                // runs next at 230.
                auto next = due + entry.interval;
                const auto now = std::chrono::steady_clock::now();
                if (next < now)
                    next = now + entry.interval;
                entries.emplace(next, std::move(entry));
                continue;
            }
            // The task's captures may own the queue: they go without the lock.
            lock.unlock();
            entry = {};
            lock.lock();
        }
    }

    const QString label;
    std::mutex mutex;
    std::condition_variable wakeUp;
    // Equal times keep the order of insertion.
    std::multimap<Time, Entry> entries;
    bool isClosed = false;
    Time closedAt;
    std::atomic<std::thread::id> thread;
};

SerialQueue::SerialQueue(QString label)
    : m_state(std::make_shared<State>(std::move(label)))
{
    // Detached, and the state is shared: the last owner may be a task on this very thread.
    std::thread thread([state = m_state] {
        state->thread = std::this_thread::get_id();
        state->run();
    });
    // Must come before detach, after which get_id no longer names the thread.
    m_state->thread = thread.get_id();
    thread.detach();
}

SerialQueue::~SerialQueue()
{
    {
        std::scoped_lock lock(m_state->mutex);
        m_state->isClosed = true;
        // An entry from post has a due time no later than this, so it still runs, while delayed
        // ones that lie beyond it don't.
        m_state->closedAt = std::chrono::steady_clock::now();
    }
    m_state->wakeUp.notify_one();
}

const QString& SerialQueue::label() const { return m_state->label; }

Disposable SerialQueue::post(Task task)
{
    return m_state->add(std::chrono::steady_clock::now(), { std::move(task), {}, {} });
}

Disposable SerialQueue::postAfter(std::chrono::milliseconds delay, Task task)
{
    return m_state->add(std::chrono::steady_clock::now() + delay, { std::move(task), {}, {} });
}

Disposable SerialQueue::repeat(std::chrono::milliseconds interval, Task task)
{
    return m_state->add(
        std::chrono::steady_clock::now() + interval, { std::move(task), {}, interval });
}

bool SerialQueue::isCurrent() const { return m_state->thread == std::this_thread::get_id(); }
