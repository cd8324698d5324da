#pragma once

#include "Platform/Base/Queues/Clock.h"

#include <atomic>
#include <map>
#include <mutex>

/// Time that stands still until a test moves it on.
class ManualClock : public Clock {
public:
    std::chrono::steady_clock::time_point now() const override;
    Disposable callAfter(std::chrono::milliseconds delay, std::function<void()> work) override;

    /// Makes the calls that fall due, in the order of their times, before it returns.
    void advance(std::chrono::milliseconds time);

private:
    struct Call {
        std::function<void()> work;
        std::shared_ptr<std::atomic<bool>> isCancelled;
    };

    mutable std::mutex m_mutex;
    // Not the zero of the clock, so that "never" and "at the start" differ.
    std::chrono::steady_clock::time_point m_now { std::chrono::hours(1000) };
    std::multimap<std::chrono::steady_clock::time_point, Call> m_calls;
};
