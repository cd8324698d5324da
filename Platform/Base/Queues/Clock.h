#pragma once

#include "Platform/Base/Queues/Disposable.h"

#include <chrono>
#include <functional>

/// Time that a test can move forward.
class Clock {
public:
    virtual ~Clock() = default;

    /// Runs on, whatever happens to the time of day.
    virtual std::chrono::steady_clock::time_point now() const = 0;
    /// Calls on the main thread after this time, unless it is disposed of before.
    virtual Disposable callAfter(std::chrono::milliseconds delay, std::function<void()> work) = 0;

    /// The real one.
    static Clock& system();
};
