#pragma once

#include "Core/Analytics/EventSender.h"

#include <optional>
#include <QMap>

/// Sends named signals about the use of the program, without anything that tells who uses it.
class SignalClient {
public:
    /// An empty address switches it off.
    SignalClient(const QString& url, QString appId);

    void send(const QString& name, const QMap<QString, QString>& parameters);

private:
    const QString m_appId;
    std::optional<EventSender> m_sender;
};
