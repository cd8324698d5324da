#include "Platform/Base/NotificationCenter.h"

#include "Platform/Base/TaskRunner.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <vector>

namespace {

struct Observer {
    QString name;
    NotificationHandler handler;
    std::atomic<bool> isEnded = false;
};

}

struct NotificationCenter::State {
    std::mutex mutex;
    std::vector<std::shared_ptr<Observer>> observers;
};

NotificationCenter& NotificationCenter::shared()
{
    // Never destroyed: queues may still post while the process exits.
    static auto* center = new NotificationCenter;
    return *center;
}

NotificationCenter::NotificationCenter()
    : m_state(std::make_shared<State>())
{
}

void NotificationCenter::post(const QString& name, const Value& info)
{
    std::vector<std::shared_ptr<Observer>> observers;
    {
        std::scoped_lock lock(m_state->mutex);
        std::ranges::copy_if(m_state->observers, std::back_inserter(observers),
            [&](const auto& observer) { return observer->name == name; });
    }
    const Notification notification { name, info, {} };
    for (const auto& observer : observers) {
        // A handler before it may have ended it. A failure stays with its own handler.
        if (!observer->isEnded)
            runTask([&] { observer->handler(notification); });
    }
}

Disposable NotificationCenter::observe(const QString& name, NotificationHandler handler)
{
    auto observer = std::make_shared<Observer>();
    observer->name = name;
    observer->handler = std::move(handler);
    {
        std::scoped_lock lock(m_state->mutex);
        m_state->observers.push_back(observer);
    }
    return Disposable([state = m_state, observer] {
        observer->isEnded = true;
        std::scoped_lock lock(state->mutex);
        std::erase(state->observers, observer);
    });
}
