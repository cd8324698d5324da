#include "Platform/Base/Queues/Clock.h"

#include "Platform/Base/Queues/MainQueue.h"

namespace {

class SystemClock : public Clock {
public:
    std::chrono::steady_clock::time_point now() const override
    {
        return std::chrono::steady_clock::now();
    }

    Disposable callAfter(std::chrono::milliseconds delay, std::function<void()> work) override
    {
        return MainQueue::postAfter(delay, std::move(work));
    }
};

}

Clock& Clock::system()
{
    static auto* clock = new SystemClock;
    return *clock;
}
