#pragma once

#include "Platform/Base/Queues/Answer.h"
#include "Platform/Base/Queues/GlobalQueue.h"
#include "Platform/Base/Queues/MainQueue.h"

#include <QEventLoop>

/// Does work that waits, on a background thread or wherever `post` takes it, while the main thread
/// goes on with its events.
template <class Work>
auto inBackground(
    Work work, const std::function<void(std::function<void()> task)>& post = GlobalQueue::post)
    -> std::invoke_result_t<Work>
{
    using Result = std::invoke_result_t<Work>;
    const Answer<Outcome<Result>> answer;
    QEventLoop events;
    post([&] {
        answer.give(Outcome<Result>::of(work));
        MainQueue::post([&] { events.quit(); });
    });
    events.exec();
    return answer.wait().value();
}
