#pragma once

#include <algorithm>
#include <chrono>
#include <thread>

/// Asks again and again, for what nobody tells of, until the answer is yes. False when the time is
/// over before. The question is asked at least once.
template <class Question>
bool waitUntil(std::chrono::milliseconds limit, Question&& isReached,
    std::chrono::milliseconds pause = std::chrono::milliseconds(10))
{
    const auto end = std::chrono::steady_clock::now() + limit;
    while (!isReached()) {
        const auto rest = end - std::chrono::steady_clock::now();
        if (rest <= rest.zero())
            return false;
        std::this_thread::sleep_for(std::min<std::chrono::nanoseconds>(rest, pause));
    }
    return true;
}
