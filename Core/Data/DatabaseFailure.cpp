#include "Core/Data/DatabaseFailure.h"

#include "Platform/Base/Queues/MainQueue.h"

#include <mutex>

namespace {

struct Handler {
    std::mutex mutex;
    std::function<void(const QString&)> call;

    static Handler& shared()
    {
        static auto* handler = new Handler;
        return *handler;
    }
};

}

void DatabaseFailure::setHandler(std::function<void(const QString&)> handler)
{
    auto& shared = Handler::shared();
    std::scoped_lock lock(shared.mutex);
    shared.call = std::move(handler);
}

void DatabaseFailure::report(const QString& reason)
{
    auto& shared = Handler::shared();
    std::scoped_lock lock(shared.mutex);
    if (shared.call)
        MainQueue::post([call = shared.call, reason] { call(reason); });
}
