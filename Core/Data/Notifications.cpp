/*
 * Turns plugin changes into the contents of a notification and back, and ties the observing of
 * notifications to the life of an object or a subscription.
 */
#include "Core/Data/Notifications.h"

PluginChange PluginChange::in(const Notification& notification)
{
    const auto& contents = notification.info;
    return { contents[PluginNotification::actionKey].text().value_or("unknown"),
        contents[PluginNotification::pluginIdKey].text() };
}

Value PluginChange::contents() const
{
    auto contents = Value::dictionary({ { PluginNotification::actionKey, action } });
    // Without a plugin the key is left out altogether, so that `in` reads none again.
    if (pluginId)
        contents.insert(PluginNotification::pluginIdKey, *pluginId);
    return contents;
}

DistributedNotificationObserver::DistributedNotificationObserver(
    const QString& name, NotificationHandler handler, const QString& sender)
    : m_observation(
        DistributedNotificationCenter::shared().observe(name, std::move(handler), sender))
{
}

DistributedNotificationObserver::~DistributedNotificationObserver() { m_observation.dispose(); }

Observable<Notification> notificationStream(const QString& name)
{
    // The name is copied, since the lambda runs at each subscription, after this function has
    // returned.
    return Observable<Notification>([name](NotificationHandler handler) {
        return NotificationCenter::shared().observe(name, std::move(handler));
    });
}

Observable<Notification> distributedNotificationStream(const QString& name, const QString& sender)
{
    return Observable<Notification>([name, sender](Observable<Notification>::Handler handler) {
        // The observer can't be copied, so copies of the lambda below share one holder. Resetting
        // it ends the observation at once, even while other copies live on, and a second reset
        // does nothing.
        const auto observer = std::make_shared<std::unique_ptr<DistributedNotificationObserver>>(
            std::make_unique<DistributedNotificationObserver>(name, std::move(handler), sender));
        return Disposable([observer] { observer->reset(); });
    });
}
