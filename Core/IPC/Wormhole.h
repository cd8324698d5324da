#pragma once

#include "Platform/Base/Queues/Disposable.h"
#include "Platform/Base/Values/Value.h"

#include <functional>
#include <QHash>

/// Messages from the file manager's extension to the application. They wait in their order until a
/// listener takes them, however long.
class Wormhole {
public:
    /// Gets all that have been waiting, the oldest first.
    using Listener = std::function<void(const Value::List& messages)>;

    static Wormhole& shared();

    /// False when the message is lost, for want of room for one.
    bool passMessage(const Value& message, const QString& identifier);
    /// Also hears a message that is waiting already. A second listener replaces the first.
    void listenForMessage(const QString& identifier, Listener listener);

private:
    QHash<QString, Disposable> m_observations;
};
