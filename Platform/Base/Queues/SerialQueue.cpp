/*
 * Runs tasks one at a time on a detached thread that shares a State with the queue object. post,
 * postAfter and repeat put an Entry into a map sorted by due time and wake the thread; run takes
 * out the earliest one, runs it without the lock and puts it back if it repeats. The destructor
 * marks the state closed and doesn't wait: the thread finishes what was due by then and ends. The
 * mutex guards the map and the closing fields, while the cancel flag and the thread handle are
 * atomic because they are read without it.
 */
#include "Platform/Base/Queues/SerialQueue.h"

#include "Platform/Base/Queues/TaskRunner.h"

#include <atomic>
#include <condition_variable>
#include <map>
#include <mutex>
#include <pthread.h>
#include <system_error>

using Time = std::chrono::steady_clock::time_point;

namespace {

struct Entry {
    std::function<void()> task;
    /// Zero for a task that runs once.
    std::chrono::milliseconds interval;
    std::atomic<bool> isCancelled = false;
};

/// The first tick after `time`; those missed until then are one with the tick that runs now.
Time nextTick(Time due, std::chrono::milliseconds interval, Time time)
{
    // The division drops the part of an interval that has begun, so ticks stay on the grid of
    // `due`. With due 0, interval 100 ms and time 250 ms this is 2 + 1 = 3 intervals, so 300 ms.
    // The interval must not be zero.
    return due + ((time - due) / interval + 1) * interval;
}

}

struct SerialQueue::State {
    explicit State(QString label)
        : label(std::move(label))
    {
    }

    static Disposable add(const std::shared_ptr<State>& state, Time due, Task task,
        std::chrono::milliseconds interval = {})
    {
        const auto entry = std::make_shared<Entry>();
        entry->task = std::move(task);
        entry->interval = interval;
        {
            std::scoped_lock lock(state->mutex);
            state->entries.emplace(due, entry);
        }
        // Also needed while the thread sleeps towards a later entry, since the new one may come
        // first.
        state->wakeUp.notify_one();
        // Weak, since the task may keep this very Disposable.
        return Disposable([state = std::weak_ptr(state), entry = std::weak_ptr(entry)] {
            const auto cancelled = entry.lock();
            if (!cancelled)
                return;
            // The flag goes first: an entry that run has already taken out isn't found by forget,
            // and only the flag stops it from running or being put back.
            cancelled->isCancelled = true;
            if (const auto living = state.lock())
                living->forget(cancelled);
        });
    }

    /// What a cancelled task holds is let go at once, and not when it would have been due.
    void forget(const std::shared_ptr<Entry>& entry)
    {
        std::scoped_lock lock(mutex);
        // The caller still holds the entry, so its captures are destroyed after the mutex is free.
        std::erase_if(entries, [&](const auto& waiting) { return waiting.second == entry; });
    }

    /// Detached, and the state is shared: the last owner may be a task on this very thread.
    static void startThread(const std::shared_ptr<State>& state, std::optional<size_t> stackSize)
    {
        pthread_attr_t attributes;
        pthread_attr_init(&attributes);
        pthread_attr_setdetachstate(&attributes, PTHREAD_CREATE_DETACHED);
        if (stackSize)
            pthread_attr_setstacksize(&attributes, *stackSize);
        auto owned = std::make_unique<std::shared_ptr<State>>(state);
        pthread_t thread;
        const int error = pthread_create(&thread, &attributes, runThread, owned.get());
        pthread_attr_destroy(&attributes);
        if (error != 0)
            throw std::system_error(error, std::generic_category());
        // From here on runThread owns the heap copy; had the start failed, `owned` would have
        // freed it.
        owned.release();
        // Makes isCurrent right once the constructor returns, even if the thread hasn't begun to
        // run.
        state->thread = thread;
    }

    static void* runThread(void* state)
    {
        const std::unique_ptr<std::shared_ptr<State>> owned(
            static_cast<std::shared_ptr<State>*>(state));
        (*owned)->thread = pthread_self();
        // Linux refuses thread names above 15 bytes: "app.thumbnails.disk" becomes
        // "thumbnails.disk".
        constexpr qsizetype longestName = 15;
        pthread_setname_np(
            pthread_self(), (*owned)->label.toLatin1().right(longestName).constData());
        (*owned)->run();
        return nullptr;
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
            // A copy, since the entry may be erased while the wait has released the mutex.
            const auto due = entries.begin()->first;
            const auto now = std::chrono::steady_clock::now();
            if (due > now) {
                wakeUp.wait_until(lock, due);
                continue;
            }
            auto entry = std::move(entries.begin()->second);
            entries.erase(entries.begin());
            lock.unlock();
            if (!entry->isCancelled)
                runTask(entry->task);
            lock.lock();
            if (entry->interval.count() > 0 && !entry->isCancelled && !isClosed) {
                // `now` is from before the run. If a tick due at 0 with interval 100 ms takes 250
                // ms, the next is due at 100, runs at once, and is followed by the one at 300.
                entries.emplace(nextTick(due, entry->interval, now), std::move(entry));
                continue;
            }
            // The task's captures may own the queue: they go without the lock.
            lock.unlock();
            entry = nullptr;
            lock.lock();
        }
    }

    const QString label;
    std::mutex mutex;
    std::condition_variable wakeUp;
    // Equal times keep the order of insertion.
    std::multimap<Time, std::shared_ptr<Entry>> entries;
    bool isClosed = false;
    Time closedAt;
    std::atomic<pthread_t> thread;
};

SerialQueue::SerialQueue(QString label, std::optional<size_t> stackSize)
    : m_state(std::make_shared<State>(std::move(label)))
{
    State::startThread(m_state, stackSize);
}

SerialQueue::~SerialQueue()
{
    {
        std::scoped_lock lock(m_state->mutex);
        m_state->isClosed = true;
        // Work from post was due no later than this and still runs; later entries are dropped with
        // the state.
        m_state->closedAt = std::chrono::steady_clock::now();
    }
    m_state->wakeUp.notify_one();
}

Disposable SerialQueue::post(Task task)
{
    return State::add(m_state, std::chrono::steady_clock::now(), std::move(task));
}

Disposable SerialQueue::postAfter(std::chrono::milliseconds delay, Task task)
{
    return State::add(m_state, std::chrono::steady_clock::now() + delay, std::move(task));
}

Disposable SerialQueue::repeat(std::chrono::milliseconds interval, Task task)
{
    return State::add(
        m_state, std::chrono::steady_clock::now() + interval, std::move(task), interval);
}

bool SerialQueue::isCurrent() const { return pthread_equal(m_state->thread, pthread_self()); }
