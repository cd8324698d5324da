#include "Platform/Base/Session/SessionService.h"

#include <QDBusConnection>
#include <QDBusMessage>

namespace {

QDBusMessage askBus(const QString& question, const QVariantList& arguments = {})
{
    auto call = QDBusMessage::createMethodCall(
        "org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus", question);
    call.setArguments(arguments);
    return QDBusConnection::sessionBus().call(call);
}

}

SessionService::SessionService(QString name, QString path)
    : m_name(std::move(name))
    , m_path(std::move(path))
{
}

bool SessionService::publish(QObject& object)
{
    auto bus = QDBusConnection::sessionBus();
    bus.connect({}, "/org/freedesktop/DBus/Local", "org.freedesktop.DBus.Local", "Disconnected",
        this, SIGNAL(closed()));
    // The name comes last: whoever waits for it finds the object in place.
    return bus.registerObject(m_path, m_name, &object,
               QDBusConnection::ExportScriptableSlots | QDBusConnection::ExportAllProperties)
        && bus.registerService(m_name);
}

void SessionService::announce(const QString& property, const QVariant& value)
{
    auto message = QDBusMessage::createSignal(
        m_path, "org.freedesktop.DBus.Properties", "PropertiesChanged");
    message << m_name << QVariantMap { { property, value } } << QStringList();
    QDBusConnection::sessionBus().send(message);
}

std::optional<qint64> SessionService::process(const QString& name)
{
    const auto answer = askBus("GetConnectionUnixProcessID", { name });
    if (answer.type() != QDBusMessage::ReplyMessage)
        return std::nullopt;
    return answer.arguments().value(0).toUInt();
}

void SessionService::start(const QString& name) { askBus("StartServiceByName", { name, 0u }); }

void SessionService::reloadServiceFiles() { askBus("ReloadConfig"); }
