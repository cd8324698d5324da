#include "Platform/Desktop/Devices/BluetoothDevices.h"

#include "Platform/Base/Session/BusService.h"

#include <mutex>

namespace {

using Device = BluetoothDevices::Device;

const auto deviceInterface = QStringLiteral("org.bluez.Device1");
const auto objectManager = QStringLiteral("org.freedesktop.DBus.ObjectManager");

void update(Device& device, const QVariantMap& properties)
{
    if (properties.contains("Name"))
        device.name = properties["Name"].toString();
    if (properties.contains("Address"))
        device.address = properties["Address"].toString();
    if (properties.contains("Connected"))
        device.isConnected = properties["Connected"].toBool();
}

/// Compares what the service tells with what was known before. Signals name only an object, and a
/// device that was removed can't be asked any more.
class DeviceObservation : public std::enable_shared_from_this<DeviceObservation> {
public:
    DeviceObservation(const BusService& service, BluetoothDevices::Handler handler)
        : m_service(service)
        , m_handler(std::move(handler))
    {
    }

    void start()
    {
        const auto observe = [this](const QString& path, const QString& interface, const char* name,
                                 void (DeviceObservation::*take)(const QDBusMessage&)) {
            m_subscriptions.insert(m_service.observe(
                path, interface, name, [weak = weak_from_this(), take](const QDBusMessage& signal) {
                    if (const auto observation = weak.lock())
                        (observation.get()->*take)(signal);
                }));
        };
        observe("/", objectManager, "InterfacesAdded", &DeviceObservation::added);
        observe("/", objectManager, "InterfacesRemoved", &DeviceObservation::removed);
        observe({}, "org.freedesktop.DBus.Properties", "PropertiesChanged",
            &DeviceObservation::changed);
        m_subscriptions.insert(m_service.observeOwner([weak = weak_from_this()](bool isThere) {
            const auto observation = weak.lock();
            if (observation && !isThere)
                observation->loseAll();
        }));
        const auto objects = m_service.objects();
        std::scoped_lock lock(m_mutex);
        for (auto object = objects.begin(); object != objects.end(); ++object) {
            // What a signal has told meanwhile is newer.
            if (object->contains(deviceInterface) && !m_devices.contains(object.key().path()))
                update(m_devices[object.key().path()], object->value(deviceInterface));
        }
    }

private:
    void added(const QDBusMessage& signal)
    {
        const auto arguments = signal.arguments();
        const auto interfaces = qdbus_cast<BusService::Interfaces>(arguments.value(1));
        if (interfaces.contains(deviceInterface))
            take(arguments.value(0).value<QDBusObjectPath>().path(), interfaces[deviceInterface]);
    }

    void changed(const QDBusMessage& signal)
    {
        const auto arguments = signal.arguments();
        if (arguments.value(0) == deviceInterface)
            take(signal.path(), qdbus_cast<QVariantMap>(arguments.value(1)));
    }

    void removed(const QDBusMessage& signal)
    {
        const auto arguments = signal.arguments();
        if (!arguments.value(1).toStringList().contains(deviceInterface))
            return;
        const auto path = arguments.value(0).value<QDBusObjectPath>().path();
        take(path, { { "Connected", false } });
        std::scoped_lock lock(m_mutex);
        m_devices.remove(path);
    }

    void loseAll()
    {
        std::unique_lock lock(m_mutex);
        const auto paths = m_devices.keys();
        lock.unlock();
        for (const auto& path : paths)
            take(path, { { "Connected", false } });
        lock.lock();
        m_devices.clear();
    }

    void take(const QString& path, const QVariantMap& properties)
    {
        std::unique_lock lock(m_mutex);
        auto& known = m_devices[path];
        const bool wasConnected = known.isConnected;
        update(known, properties);
        const auto device = known;
        lock.unlock();
        if (device.isConnected != wasConnected)
            m_handler(device);
    }

    const BusService m_service;
    const BluetoothDevices::Handler m_handler;
    std::mutex m_mutex;
    QMap<QString, Device> m_devices;
    DisposeBag m_subscriptions;
};

class AdapterDevices : public BluetoothDevices {
public:
    QList<Device> paired() override
    {
        QList<Device> devices;
        for (const auto& interfaces : m_service.objects()) {
            const auto properties = interfaces.value(deviceInterface);
            if (!properties["Paired"].toBool())
                continue;
            update(devices.emplaceBack(), properties);
        }
        return devices;
    }

    Disposable observe(Handler changed) override
    {
        auto observation = std::make_shared<DeviceObservation>(m_service, std::move(changed));
        observation->start();
        return Disposable([observation]() mutable { observation.reset(); });
    }

private:
    const BusService m_service { QDBusConnection::systemBus(), "org.bluez" };
};

}

BluetoothDevices& BluetoothDevices::real()
{
    static auto* devices = new AdapterDevices;
    return *devices;
}
