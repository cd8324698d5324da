#include "Platform/Base/Session/NotificationCenter.h"

#include "Platform/Base/Queues/Rx.h"
#include "Platform/Base/Queues/TaskRunner.h"

struct NotificationCenter::State {
    Subject<Notification> posts;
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
    m_state->posts.send({ name, info, {} });
}

Disposable NotificationCenter::observe(const QString& name, NotificationHandler handler)
{
    return m_state->posts.subscribe([name, handler = std::move(handler)](const auto& notification) {
        // A failure stays with its own handler.
        if (notification.name == name)
            runTask([&] { handler(notification); });
    });
}
