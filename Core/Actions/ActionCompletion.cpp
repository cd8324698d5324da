#include "Core/Actions/ActionCompletion.h"

#include "Platform/Base/Queues/GlobalQueue.h"
#include "Platform/Base/Queues/MainQueue.h"

void runInBackground(std::function<void()> work, ActionCompletion completion)
{
    GlobalQueue::post([work = std::move(work), completion = std::move(completion)] {
        const auto outcome = Outcome<void>::of(work);
        MainQueue::post([completion, outcome] { completion(outcome); });
    });
}
