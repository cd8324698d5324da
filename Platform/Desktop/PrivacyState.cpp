/*
 * Tells what the desktop lets the program do: control input, record the screen, find the location
 * and use Bluetooth. The first two are read once from the X server and stay as they were at the
 * start. Location and Bluetooth follow signals on the system's bus, whose slots read the state
 * anew instead of trusting what the signal carries. Bluetooth is asked for without blocking, so
 * its value can be Unknown until the first answer.
 */
#include "Platform/Desktop/PrivacyState.h"

#include <memory>
#include <QCoreApplication>
#include <QDBusArgument>
#include <QDBusConnection>
#include <QDBusConnectionInterface>
#include <QDBusMetaType>
#include <QDBusPendingCallWatcher>
#include <QDBusPendingReply>
#include <QDBusServiceWatcher>
#include <xcb/xcb.h>

namespace {

using Interfaces = QMap<QString, QVariantMap>;
using ManagedObjects = QMap<QDBusObjectPath, Interfaces>;

const auto locationService = QStringLiteral("org.freedesktop.GeoClue2");
const auto bluetoothService = QStringLiteral("org.bluez");
const auto bluetoothAdapter = QStringLiteral("org.bluez.Adapter1");
const auto objectManager = QStringLiteral("org.freedesktop.DBus.ObjectManager");

struct Display {
    bool isThere = false;
    bool hasInputExtensions = false;
};

Display readDisplay()
{
    // A connection of its own, closed on return, so this works without Qt's. xcb_connect() gives
    // an object even when it fails, hence the separate check for errors.
    const std::unique_ptr<xcb_connection_t, decltype(&xcb_disconnect)> connection(
        xcb_connect(nullptr, nullptr), &xcb_disconnect);
    if (xcb_connection_has_error(connection.get()))
        return {};
    const auto has = [&](const QByteArray& extension) {
        const std::unique_ptr<xcb_query_extension_reply_t, decltype(&free)> reply(
            xcb_query_extension_reply(connection.get(),
                xcb_query_extension(connection.get(), extension.size(), extension.constData()),
                nullptr),
            &free);
        return reply && reply->present;
    };
    // Both are needed, so a server with only one of them counts as having none.
    return { true, has("XTEST") && has("RECORD") };
}

LocationAuthorization readLocation(const QDBusConnection& bus)
{
    if (!bus.isConnected())
        return LocationAuthorization::Restricted;
    const auto* names = bus.interface();
    // A service that isn't running but can be started on demand counts as well. Both questions
    // wait for the bus's answer.
    const bool isOffered = names->isServiceRegistered(locationService)
        || names->activatableServiceNames().value().contains(locationService);
    return isOffered ? LocationAuthorization::Always : LocationAuthorization::Restricted;
}

// One adapter that is on is enough: off and on give PoweredOn, off and off give PoweredOff.
// Objects without the adapter's interface, such as devices, don't count, and with no adapter at
// all the result is Unsupported.
BluetoothState stateOf(const ManagedObjects& objects)
{
    auto state = BluetoothState::Unsupported;
    for (const auto& interfaces : objects) {
        const auto adapter = interfaces.find(bluetoothAdapter);
        if (adapter == interfaces.end())
            continue;
        if (adapter->value("Powered").toBool())
            return BluetoothState::PoweredOn;
        state = BluetoothState::PoweredOff;
    }
    return state;
}

/// Follows the services on the system's bus.
class DesktopPrivacyState : public QObject, public PrivacyState {
    Q_OBJECT

public:
    DesktopPrivacyState()
    {
        // Qt can't unpack the nested maps of the answer in updateBluetooth() before both types are
        // registered.
        qDBusRegisterMetaType<Interfaces>();
        qDBusRegisterMetaType<ManagedObjects>();
        // The first who asks may be a plugin, whose thread follows no signals.
        moveToThread(QCoreApplication::instance()->thread());
        // Without the bus the starting values stay: location Restricted and Bluetooth Unsupported.
        // The calls of interface() below also rely on this check.
        if (!m_bus.isConnected())
            return;
        m_bus.connect("org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus",
            "ActivatableServicesChanged", this, SLOT(updateLocation()));
        // Comes when the service starts and when it ends; the argument filters out all other
        // names.
        m_bus.connect("org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus",
            "NameOwnerChanged", { bluetoothService }, {}, this, SLOT(updateBluetooth()));
        for (const auto* signal : { "InterfacesAdded", "InterfacesRemoved" }) {
            m_bus.connect(
                bluetoothService, "/", objectManager, signal, this, SLOT(updateBluetooth()));
        }
        // The empty path matches every adapter, also one that is plugged in later. The filter
        // keeps out changes to other interfaces, such as those of devices.
        m_bus.connect(bluetoothService, {}, "org.freedesktop.DBus.Properties", "PropertiesChanged",
            { bluetoothAdapter }, {}, this, SLOT(updateBluetooth()));
        // Without the service there is no adapter, and nobody needs to wait for an answer.
        if (m_bus.interface()->isServiceRegistered(bluetoothService)) {
            m_bluetooth.setValue(BluetoothState::Unknown);
            // When another thread made this object, the call is queued for the main thread, where
            // the answer can be received; on the main thread it runs at once.
            QMetaObject::invokeMethod(this, &DesktopPrivacyState::updateBluetooth);
        }
    }

    RxStateProjection<bool> accessibility() override { return m_accessibility.projection(); }
    RxStateProjection<bool> screenRecording() override { return m_screenRecording.projection(); }
    RxStateProjection<LocationAuthorization> location() override { return m_location.projection(); }
    RxStateProjection<BluetoothState> bluetooth() override { return m_bluetooth.projection(); }

private Q_SLOTS:
    void updateLocation() { m_location.setValue(readLocation(m_bus)); }

    void updateBluetooth()
    {
        auto question = QDBusMessage::createMethodCall(
            bluetoothService, "/", objectManager, "GetManagedObjects");
        // Asking must not start the service. If it has just ended, the error leads to Unsupported
        // below.
        question.setAutoStartService(false);
        auto* watcher = new QDBusPendingCallWatcher(m_bus.asyncCall(question), this);
        connect(watcher, &QDBusPendingCallWatcher::finished, this, [this, watcher] {
            watcher->deleteLater();
            const QDBusPendingReply<ManagedObjects> reply = *watcher;
            m_bluetooth.setValue(
                reply.isError() ? BluetoothState::Unsupported : stateOf(reply.value()));
        });
    }

private:
    // The order of these members matters: they are initialised from top to bottom, and the states
    // below read m_bus and m_display.
    QDBusConnection m_bus = QDBusConnection::systemBus();
    const Display m_display = readDisplay();
    // Under Wayland only some windows take part, so input counts as out of reach.
    RxState<bool> m_accessibility { m_display.hasInputExtensions
        && qEnvironmentVariableIsEmpty("WAYLAND_DISPLAY") };
    RxState<bool> m_screenRecording { m_display.isThere };
    RxState<LocationAuthorization> m_location { readLocation(m_bus) };
    RxState<BluetoothState> m_bluetooth { BluetoothState::Unsupported };
};

}

PrivacyState& PrivacyState::real()
{
    // Never destroyed: plugins may still ask while the process exits.
    static auto* state = new DesktopPrivacyState;
    return *state;
}

#include "PrivacyState.moc"
