#pragma once

#include "Platform/Base/AppError.h"

#include <chrono>

/// The moment until which a piece of work may go on, which looks at it between its steps.
class TimeLimit {
public:
    using Clock = std::chrono::steady_clock;

    /// As long as it takes.
    TimeLimit() = default;
    explicit TimeLimit(std::chrono::milliseconds duration)
        : m_duration(duration)
        , m_end(Clock::now() + duration)
    {
    }

    /// Throws when the time is over.
    void check() const
    {
        if (Clock::now() >= m_end)
            throw AppError("TimeLimit", 1, text(std::chrono::duration<double>(m_duration).count()));
    }

    /// "Process timed out after 5.0s"
    static QString text(double seconds);

private:
    std::chrono::milliseconds m_duration {};
    Clock::time_point m_end = Clock::time_point::max();
};
