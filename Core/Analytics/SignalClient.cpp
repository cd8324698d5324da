/*
 * Wraps each signal, with the app's ID and the time in UTC, into a record for an EventSender.
 * Without an address there is no sender, and send() returns before it builds anything.
 */
#include "Core/Analytics/SignalClient.h"

SignalClient::SignalClient(const QString& url, QString appId)
    : m_appId(std::move(appId))
{
    if (!url.isEmpty())
        m_sender.emplace(url, HttpHeaders());
}

void SignalClient::send(const QString& name, const QMap<QString, QString>& parameters)
{
    if (!m_sender)
        return;
    Value payload = Value::Dictionary();
    for (auto entry = parameters.begin(); entry != parameters.end(); ++entry)
        payload.insert(entry.key(), entry.value());
    m_sender->send(Value::dictionary({
        { "appID", m_appId },
        { "type", name },
        { "receivedAt", QDateTime::currentDateTimeUtc().toString(Qt::ISODate) },
        { "payload", payload },
    }));
}
