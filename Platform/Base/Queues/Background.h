#pragma once

#include "Platform/Base/Queues/Answer.h"
#include "Platform/Base/Queues/GlobalQueue.h"
#include "Platform/Base/Queues/MainQueue.h"

/// Does the work on a background queue, then hands its outcome to the main thread: to nobody when
/// the owner, an object of the main thread, has gone by then.
template <std::invocable Work, class Completion>
void inBackground(const MainQueue::Sender& owner, Work work, Completion completion)
{
    using Result = Outcome<std::invoke_result_t<Work>>;
    GlobalQueue::post([owner, work = std::move(work), completion = std::move(completion)] {
        MainQueue::post(owner, [completion, outcome = Result::of(work)] { completion(outcome); });
    });
}

/// Waits for what the work answers on a background queue, but no longer than this: a look at a file
/// on a share that is gone may never end. Then there is no answer.
template <std::invocable Work>
std::optional<std::invoke_result_t<Work>> answerWithin(std::chrono::milliseconds limit, Work work)
{
    const Answer<std::invoke_result_t<Work>> answer;
    GlobalQueue::post([answer, work = std::move(work)] { answer.give(work()); });
    return answer.wait(limit);
}
