/*
 * Calls one named D-Bus service and listens to its signals. Methods go out through message; call
 * blocks for the reply and throws an AppError for an error, which properties and objects turn into
 * an empty answer and setProperty lets through. A subscription is a SignalReceiver on the main
 * thread that lives until its Disposable ends it.
 */
#include "Platform/Base/Session/BusService.h"

#include "Platform/Base/AppError.h"

#include <atomic>
#include <QCoreApplication>
#include <QDBusConnectionInterface>
#include <QDBusMetaType>
#include <QDBusVariant>

namespace {

const auto propertiesInterface = QStringLiteral("org.freedesktop.DBus.Properties");

/// One subscription. Lives on the main thread, where the bus delivers.
class SignalReceiver : public QObject {
    Q_OBJECT
public:
    explicit SignalReceiver(BusService::Handler handler)
        : m_handler(std::move(handler))
    {
        // Signals are delivered in the thread that the receiver belongs to, so a subscription made
        // elsewhere still calls its handler on the main thread. Qt lets an object be moved only
        // from its own thread, which here is the one that creates it.
        moveToThread(QCoreApplication::instance()->thread());
    }

    // Written by whoever ends the subscription, read on the main thread.
    std::atomic<bool> isEnded = false;

public Q_SLOTS:
    void take(const QDBusMessage& signal)
    {
        if (!isEnded)
            m_handler(signal);
    }

private:
    BusService::Handler m_handler;
};

Disposable subscribe(QDBusConnection bus, const QString& service, const QString& path,
    const QString& interface, const QString& signal, BusService::Handler handler)
{
    // Without a bus nothing will arrive, so there is nothing to end either.
    if (!bus.isConnected())
        return {};
    auto* receiver = new SignalReceiver(std::move(handler));
    bus.connect(service, path, interface, signal, receiver, SLOT(take(QDBusMessage)));
    return Disposable([receiver] {
        // The deletion waits for the main event loop, and a signal may be delivered before it; the
        // flag keeps that one from the handler.
        receiver->isEnded = true;
        receiver->deleteLater();
    });
}

}

BusService::BusService(QDBusConnection bus, QString name)
    : m_bus(std::move(bus))
    , m_name(std::move(name))
{
    qDBusRegisterMetaType<Interfaces>();
    qDBusRegisterMetaType<Objects>();
}

bool BusService::isOffered() const
{
    // A running service is settled by the first question; the list of names that the bus can start
    // is fetched only for one that isn't.
    return isRunning()
        || (m_bus.isConnected()
            && m_bus.interface()->activatableServiceNames().value().contains(m_name));
}

bool BusService::isRunning() const
{
    return m_bus.isConnected() && m_bus.interface()->isServiceRegistered(m_name);
}

QDBusMessage BusService::message(const QString& path, const QString& interface,
    const QString& method, const QVariantList& arguments) const
{
    auto message = QDBusMessage::createMethodCall(m_name, path, interface, method);
    message.setArguments(arguments);
    return message;
}

QVariantList BusService::call(const QString& path, const QString& interface, const QString& method,
    const QVariantList& arguments, std::chrono::milliseconds timeLimit) const
{
    const auto reply = m_bus.call(
        message(path, interface, method, arguments), QDBus::Block, int(timeLimit.count()));
    // A time limit that has passed comes back as an error message too, so it is thrown like a
    // refusal by the service.
    if (reply.type() != QDBusMessage::ReplyMessage)
        throw AppError(reply.errorName(), 1, reply.errorMessage());
    return reply.arguments();
}

void BusService::send(const QString& path, const QString& interface, const QString& method,
    const QVariantList& arguments) const
{
    m_bus.send(message(path, interface, method, arguments));
}

QVariantMap BusService::properties(const QString& path, const QString& interface) const
{
    try {
        const auto answer = call(path, propertiesInterface, "GetAll", { interface });
        // A reply without arguments gives an invalid value and thus an empty map.
        return qdbus_cast<QVariantMap>(answer.value(0));
    } catch (const AppError&) {
        return {};
    }
}

void BusService::setProperty(const QString& path, const QString& interface, const QString& property,
    const QVariant& value) const
{
    // Set expects its third argument as a variant. Without the QDBusVariant a bool would go out as
    // plain "b", and the signature would be "ssb" instead of "ssv".
    call(path, propertiesInterface, "Set",
        { interface, property, QVariant::fromValue(QDBusVariant(value)) });
}

BusService::Objects BusService::objects() const
{
    try {
        const auto answer
            = call("/", "org.freedesktop.DBus.ObjectManager", "GetManagedObjects", {});
        return qdbus_cast<Objects>(answer.value(0));
    } catch (const AppError&) {
        return {};
    }
}

Disposable BusService::observe(
    const QString& path, const QString& interface, const QString& signal, Handler handler) const
{
    return subscribe(m_bus, m_name, path, interface, signal, std::move(handler));
}

Disposable BusService::observeOwner(std::function<void(bool isThere)> handler) const
{
    return subscribe(m_bus, "org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus",
        "NameOwnerChanged", [name = m_name, handler](const QDBusMessage& signal) {
            // The arguments are the name, its old owner and its new one. An empty new owner means
            // that the service has gone: (name, ":1.42", "") calls the handler with false, (name,
            // "", ":1.42") with true.
            const auto arguments = signal.arguments();
            if (arguments.value(0) == name)
                handler(!arguments.value(2).toString().isEmpty());
        });
}

Disposable observeBus(QDBusConnection bus, const QString& interface, const QString& signal,
    BusService::Handler handler)
{
    // An empty service and path match every sender and object.
    return subscribe(std::move(bus), {}, {}, interface, signal, std::move(handler));
}

#include "BusService.moc"
