#include "Platform/Base/Queues/LeavableWork.h"

#include <pthread.h>

void LeavableWork::begin()
{
    clockid_t clock {};
    if (pthread_getcpuclockid(pthread_self(), &clock) == 0)
        m_clock = clock;
}

bool LeavableWork::stay()
{
    auto expected = State::Leavable;
    return m_state.compare_exchange_strong(expected, State::Staying) || expected == State::Staying;
}

bool LeavableWork::leave(std::chrono::milliseconds longestStandstill)
{
    const auto now = std::chrono::steady_clock::now();
    const auto clock = m_clock.load();
    timespec time {};
    if (clock && clock_gettime(*clock, &time) == 0) {
        const auto usedTime = time.tv_sec * 1'000'000'000LL + time.tv_nsec;
        if (std::exchange(m_usedTime, usedTime) != usedTime)
            m_lastMove = now;
    }
    auto expected = State::Leavable;
    return now - m_lastMove >= longestStandstill
        && m_state.compare_exchange_strong(expected, State::Left);
}
