#pragma once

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
