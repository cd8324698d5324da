#include "Platform/Desktop/Devices/PrivacyState.h"
#include "Tests/Support/Patience.h"

#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusMetaType>
#include <QTest>

namespace {

using ManagedObjects = QMap<QDBusObjectPath, QMap<QString, QVariantMap>>;

/// The Bluetooth service with one adapter, on a bus that stands in for the system's.
class BluetoothService : public QObject {
    Q_OBJECT
    Q_CLASSINFO("D-Bus Interface", "org.freedesktop.DBus.ObjectManager")

public:
    BluetoothService()
    {
        // The object comes before the name, so whoever sees the name appear can already call it.
        m_bus.registerObject("/", this, QDBusConnection::ExportScriptableSlots);
        m_bus.registerService("org.bluez");
    }
    ~BluetoothService() override
    {
        m_bus.unregisterService("org.bluez");
        m_bus.unregisterObject("/");
    }

    void setPowered(bool isPowered)
    {
        // Stored before the signal goes out, so that a listener who asks again gets the new value.
        m_isPowered = isPowered;
        auto signal = QDBusMessage::createSignal(
            "/org/bluez/hci0", "org.freedesktop.DBus.Properties", "PropertiesChanged");
        signal << "org.bluez.Adapter1" << QVariantMap { { "Powered", isPowered } } << QStringList();
        m_bus.send(signal);
    }

public Q_SLOTS:
    Q_SCRIPTABLE ManagedObjects GetManagedObjects()
    {
        return { { QDBusObjectPath("/org/bluez"), { { "org.bluez.AgentManager1", {} } } },
            { QDBusObjectPath("/org/bluez/hci0"),
                { { "org.bluez.Adapter1", { { "Powered", m_isPowered } } } } } };
    }

private:
    QDBusConnection m_bus = QDBusConnection::sessionBus();
    bool m_isPowered = true;
};

}

class PrivacyStateTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void initTestCase()
    {
        // Before the first use of any bus, when both addresses are read.
        qputenv("DBUS_SYSTEM_BUS_ADDRESS", qgetenv("DBUS_SESSION_BUS_ADDRESS"));
        if (!QDBusConnection::sessionBus().isConnected())
            QSKIP("There is no session bus.");
        // Qt can't send the nested maps of GetManagedObjects before both levels are registered.
        qDBusRegisterMetaType<QMap<QString, QVariantMap>>();
        qDBusRegisterMetaType<ManagedObjects>();
    }

    void followsTheBluetoothAdapter()
    {
        const auto state = PrivacyState::real().bluetooth();
        QCOMPARE(state.value(), BluetoothState::Unsupported);
        {
            BluetoothService service;
            QTRY_COMPARE(state.value(), BluetoothState::PoweredOn);
            service.setPowered(false);
            QTRY_COMPARE(state.value(), BluetoothState::PoweredOff);
        }
        QTRY_COMPARE(state.value(), BluetoothState::Unsupported);
    }

    void knowsTheDisplay()
    {
        const bool hasDisplay = !qEnvironmentVariableIsEmpty("DISPLAY");
        QCOMPARE(PrivacyState::real().screenRecording().value(), hasDisplay);
        // With both DISPLAY and WAYLAND_DISPLAY set, the answer above is true and this one false.
        QCOMPARE(PrivacyState::real().accessibility().value(),
            hasDisplay && qEnvironmentVariableIsEmpty("WAYLAND_DISPLAY"));
    }
};

QTEST_GUILESS_MAIN(PrivacyStateTest)
#include "PrivacyStateTest.moc"
