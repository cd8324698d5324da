#include "Core/IPC/Wormhole.h"

#include "Platform/Base/Session/DistributedNotificationCenter.h"
#include "Platform/Base/Session/UserDefaults.h"

namespace {

const auto suite = QStringLiteral("group.net.brenlow.Tevolta.pro");

QString messageKey(const QString& identifier) { return "wormhole." + identifier; }
QString notificationName(const QString& identifier) { return suite + '.' + identifier; }

/// A click may be meant to make room on a full disk.
UserDefaults waitingMessages() { return UserDefaults(suite, sessionFolder()); }

}

Wormhole& Wormhole::shared()
{
    static auto* wormhole = new Wormhole;
    return *wormhole;
}

bool Wormhole::passMessage(const Value& message, const QString& identifier)
{
    // While the application starts, a copy may be followed by the deletion of its original.
    if (!waitingMessages().addValue(messageKey(identifier), message))
        return false;
    DistributedNotificationCenter::shared().post(notificationName(identifier));
    return true;
}

void Wormhole::listenForMessage(const QString& identifier, Listener listener)
{
    // Taking reads and removes in one step, so a click runs once, however often we look.
    const auto deliver = [identifier, listener = std::move(listener)] {
        if (const auto waiting = waitingMessages().take(messageKey(identifier)))
            listener(waiting->list().value_or(Value::List { *waiting }));
    };
    // First observe, then look: a click must not fall between the two.
    m_observations.take(identifier).dispose();
    m_observations.insert(identifier,
        DistributedNotificationCenter::shared().observe(
            notificationName(identifier), [deliver](const Notification&) { deliver(); }));
    deliver();
}
