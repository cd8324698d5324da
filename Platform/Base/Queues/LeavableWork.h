#pragma once

#include "Platform/Base/Queues/Answer.h"
#include "Platform/Base/Queues/GlobalQueue.h"
#include "Platform/Base/Queues/Outcome.h"

#include <atomic>
#include <ctime>

/// Work on a disk or a server that may stop answering in the middle. It has a thread of its own,
/// where whoever waits for it can leave it behind.
class LeavableWork : public std::enable_shared_from_this<LeavableWork> {
public:
    /// Carries the work out, once. Nothing comes back when it has stood still for so long.
    template <class Work>
    auto outcome(std::chrono::milliseconds longestStandstill, Work work)
        -> std::optional<Outcome<std::invoke_result_t<Work>>>
    {
        using Result = Outcome<std::invoke_result_t<Work>>;
        const Answer<Result> answer;
        GlobalQueue::post([self = shared_from_this(), answer, work = std::move(work)] {
            self->begin();
            answer.give(Result::of(work));
        });
        std::optional<Result> result;
        while (!result && !leave(longestStandstill))
            result = answer.wait(longestStandstill / 20);
        return result;
    }

    /// For the work, before it changes what others may have changed meanwhile: does anybody still
    /// wait for it?
    bool isAwaited() const { return m_state != State::Left; }
    /// The same, and from now on nobody leaves it: the rest may stand still for other reasons.
    bool stay();

private:
    enum class State { Leavable, Staying, Left };

    void begin();
    /// True when it has stood still for so long.
    bool leave(std::chrono::milliseconds longestStandstill);

    std::atomic<State> m_state = State::Leavable;
    /// Tells the processor's time that the thread has used.
    std::atomic<std::optional<clockid_t>> m_clock { std::nullopt };
    qint64 m_usedTime = 0;
    std::chrono::steady_clock::time_point m_lastMove = std::chrono::steady_clock::now();
};
