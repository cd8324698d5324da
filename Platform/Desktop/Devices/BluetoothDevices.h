#pragma once

#include "Platform/Base/Queues/Disposable.h"
#include "Platform/Base/Service.h"

#include <functional>
#include <optional>
#include <QList>
#include <QString>

/// The devices that the machine's Bluetooth adapters know. From any thread; a question may wait for
/// the service.
class BluetoothDevices : public Service<BluetoothDevices> {
public:
    struct Device {
        /// Absent when the device hasn't told it.
        std::optional<QString> name;
        QString address;
        bool isConnected = false;
    };

    virtual QList<Device> paired() = 0;

    /// Tells of each connection and disconnection, on the main thread.
    using Handler = std::function<void(const Device& device)>;
    virtual Disposable observe(Handler changed) = 0;

    static BluetoothDevices& real();
};
