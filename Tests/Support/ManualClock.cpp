/*
 * A clock that stands still until advance() moves it and runs the calls that fall due, in the
 * caller's thread.
 */
#include "Tests/Support/ManualClock.h"

std::chrono::steady_clock::time_point ManualClock::now() const
{
    std::scoped_lock lock(m_mutex);
    return m_now;
}

Disposable ManualClock::callAfter(std::chrono::milliseconds delay, std::function<void()> work)
{
    auto isCancelled = std::make_shared<std::atomic<bool>>(false);
    std::scoped_lock lock(m_mutex);
    m_calls.emplace(m_now + delay, Call { std::move(work), isCancelled });
    // A cancelled call stays in the queue and is skipped when its time comes.
    return Disposable([isCancelled] { *isCancelled = true; });
}

void ManualClock::advance(std::chrono::milliseconds time)
{
    std::unique_lock lock(m_mutex);
    const auto end = m_now + time;
    while (!m_calls.empty() && m_calls.begin()->first <= end) {
        m_now = std::max(m_now, m_calls.begin()->first);
        const auto call = std::move(m_calls.begin()->second);
        m_calls.erase(m_calls.begin());
        // Unlocked, so that the work can ask for the time or add calls. Those due by `end` still
        // run in this loop.
        lock.unlock();
        if (!*call.isCancelled)
            call.work();
        lock.lock();
    }
    m_now = end;
}
