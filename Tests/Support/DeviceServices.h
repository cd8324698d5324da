#pragma once

#include <memory>
#include <QStringList>
#include <QTemporaryDir>
#include <vector>

class QProcess;

/// A machine to try things with: UPower, logind, GeoClue and the Bluetooth adapter hci0 on a system
/// bus of its own, and a real sound server with the loudspeakers "left" and "right" and a
/// microphone. It must be there before the process first uses the system's bus.
class DeviceServices {
public:
    DeviceServices();
    ~DeviceServices();
    DeviceServices(const DeviceServices&) = delete;
    DeviceServices& operator=(const DeviceServices&) = delete;

    /// Some desktops can't have the sound server.
    static bool hasSoundServer();

    /// Ends a service of the bus and starts it anew, as after an update. Devices are gone.
    void restart(const QString& service);

private:
    void start(const QString& service);
    QProcess& startProcess(const QString& program, const QStringList& arguments);
    void startSoundServer();

    QTemporaryDir m_folder;
    std::vector<std::unique_ptr<QProcess>> m_processes;
    std::vector<std::pair<QString, QProcess*>> m_services;
};
