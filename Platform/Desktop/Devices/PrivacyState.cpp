/*
 * Works out from the X display and the system bus what the desktop permits, and holds each answer
 * as a state that can be followed. Input and screen recording are tested once, at construction.
 * Location and Bluetooth are refreshed by bus signals, whose slots run on the main thread. For
 * Bluetooth the slot only sends a question, and the state changes when the reply arrives.
 */
#include "Platform/Desktop/Devices/PrivacyState.h"

#include "Platform/Base/Session/BusService.h"
#include "Platform/Desktop/Windows/XDisplay.h"

#include <QCoreApplication>
#include <QDBusConnectionInterface>
#include <QDBusPendingCallWatcher>
#include <QDBusPendingReply>
#include <xcb/record.h>
#include <xcb/xtest.h>

namespace {

const auto bluetoothService = QStringLiteral("org.bluez");
const auto bluetoothAdapter = QStringLiteral("org.bluez.Adapter1");
const auto objectManager = QStringLiteral("org.freedesktop.DBus.ObjectManager");

// XTEST sends input and RECORD listens to that of other programs, so one without the other isn't
// enough.
bool canReadAndSendInput()
{
    const auto display = XDisplay::open();
    return display && display->has(xcb_test_id) && display->has(xcb_record_id)
        && XDisplay::hasAllWindows();
}

// Only two of the values occur here, since nothing but the presence of the service is looked at.
LocationAuthorization authorizationFor(const BusService& service)
{
    return service.isOffered() ? LocationAuthorization::Always : LocationAuthorization::Restricted;
}

// One powered adapter is enough: "off, on" gives PoweredOn, "off, off" gives PoweredOff. Without
// an adapter the result stays Unsupported.
BluetoothState stateOf(const BusService::Objects& objects)
{
    auto state = BluetoothState::Unsupported;
    for (const auto& interfaces : objects) {
        const auto adapter = interfaces.find(bluetoothAdapter);
        // The answer also lists objects that are no adapters, such as paired devices.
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
        // The first who asks may be a plugin, whose thread follows no signals.
        moveToThread(QCoreApplication::instance()->thread());
        // Without a bus the states keep the values they were initialized with.
        if (!m_bus.isConnected())
            return;
        // The bus sends this when the set of services it can start changes, for instance after an
        // installation.
        m_bus.connect("org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus",
            "ActivatableServicesChanged", this, SLOT(updateLocation()));
        // The match on the first argument keeps out the coming and going of all other services.
        m_bus.connect("org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus",
            "NameOwnerChanged", { bluetoothService }, {}, this, SLOT(updateBluetooth()));
        for (const auto* signal : { "InterfacesAdded", "InterfacesRemoved" }) {
            m_bus.connect(
                bluetoothService, "/", objectManager, signal, this, SLOT(updateBluetooth()));
        }
        // Every adapter has its own path, so the path is left open. The match on the interface
        // keeps out the frequent changes of single devices.
        m_bus.connect(bluetoothService, {}, "org.freedesktop.DBus.Properties", "PropertiesChanged",
            { bluetoothAdapter }, {}, this, SLOT(updateBluetooth()));
        // Without the service there is no adapter, and nobody needs to wait for an answer.
        if (m_bus.interface()->isServiceRegistered(bluetoothService)) {
            m_bluetooth.setValue(BluetoothState::Unknown);
            // Runs in the thread of this object, which may not be the current one. The watcher
            // made there becomes a child of this object and has to live in the same thread.
            QMetaObject::invokeMethod(this, &DesktopPrivacyState::updateBluetooth);
        }
    }

    RxStateProjection<bool> accessibility() override { return m_accessibility.projection(); }
    RxStateProjection<bool> screenRecording() override { return m_screenRecording.projection(); }
    RxStateProjection<LocationAuthorization> location() override { return m_location.projection(); }
    RxStateProjection<BluetoothState> bluetooth() override { return m_bluetooth.projection(); }

private Q_SLOTS:
    void updateLocation() { m_location.setValue(authorizationFor(m_locationService)); }

    void updateBluetooth()
    {
        auto question = QDBusMessage::createMethodCall(
            bluetoothService, "/", objectManager, "GetManagedObjects");
        // Otherwise the question itself would start the service again, even when it was sent
        // because the service had just left.
        question.setAutoStartService(false);
        auto* watcher = new QDBusPendingCallWatcher(m_bus.asyncCall(question), this);
        connect(watcher, &QDBusPendingCallWatcher::finished, this, [this, watcher] {
            // The watcher is still sending its signal here, so it can't be deleted at once.
            watcher->deleteLater();
            const QDBusPendingReply<BusService::Objects> reply = *watcher;
            m_bluetooth.setValue(
                reply.isError() ? BluetoothState::Unsupported : stateOf(reply.value()));
        });
    }

private:
    // The order matters: members are initialized from top to bottom, and m_location needs
    // m_locationService, which needs m_bus.
    QDBusConnection m_bus = QDBusConnection::systemBus();
    const BusService m_locationService { m_bus, "org.freedesktop.GeoClue2" };
    RxState<bool> m_accessibility { canReadAndSendInput() };
    RxState<bool> m_screenRecording { XDisplay::open().has_value() };
    RxState<LocationAuthorization> m_location { authorizationFor(m_locationService) };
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
