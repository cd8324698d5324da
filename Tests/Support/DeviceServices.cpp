/*
 * Starts a private D-Bus daemon, lets a mock process play each service on it, and adds a sound
 * server where one is installed. The constructor puts the addresses into the environment, so it
 * has to run before this process first connects to the system's bus. Each start is followed by a
 * wait of up to 30 seconds for a sign of life, and the program aborts without one. Processes are
 * kept in the order of their start and ended in reverse.
 */
#include "Tests/Support/DeviceServices.h"

#include "Platform/Base/AppError.h"
#include "Platform/Base/Queues/WaitUntil.h"
#include "Platform/Base/Session/BusService.h"

#include <QFile>
#include <QProcess>
#include <QStandardPaths>

using namespace std::chrono_literals;

namespace {

/// What plays a service, by the service's name.
QString templateOf(const QString& service)
{
    if (service == "org.freedesktop.UPower")
        return "upower";
    if (service == "org.freedesktop.login1")
        return "logind";
    if (service == "org.bluez")
        return "bluez5";
    return qEnvironmentVariable("TEVOLTA_SOURCES") + "/Tests/Support/GeoClue.py";
}

QString loudspeaker(const QString& name)
{
    return QString("module-null-sink sink_name=%1 sink_properties=device.description=%1").arg(name);
}

void await(const char* what, const std::function<bool()>& isTrue)
{
    if (!waitUntil(30s, isTrue))
        qFatal("Doesn't start: %s", what);
}

}

DeviceServices::DeviceServices()
{
    const auto socket = m_folder.filePath("system-bus");
    qputenv("DBUS_SYSTEM_BUS_ADDRESS", "unix:path=" + QFile::encodeName(socket));
    // The rules of a session bus let clients own these names, which a system bus refuses by
    // default. Without forking, the daemon stays the child that the destructor ends.
    startProcess(
        "/usr/bin/dbus-daemon", { "--session", "--nofork", "--address=unix:path=" + socket });
    await("the system bus", [&] { return QFile::exists(socket); });
    for (const auto* service : { "org.freedesktop.UPower", "org.freedesktop.login1", "org.bluez",
             "org.freedesktop.GeoClue2" })
        start(service);
    if (hasSoundServer())
        startSoundServer();
}

DeviceServices::~DeviceServices()
{
    // Backwards, so that the services end before the bus they are connected to.
    for (auto process = m_processes.rbegin(); process != m_processes.rend(); ++process) {
        (*process)->terminate();
        (*process)->waitForFinished();
    }
}

bool DeviceServices::hasSoundServer()
{
    return !QStandardPaths::findExecutable("pulseaudio").isEmpty();
}

QProcess& DeviceServices::startProcess(const QString& program, const QStringList& arguments)
{
    auto process = std::make_unique<QProcess>();
    process->setStandardOutputFile(QProcess::nullDevice());
    process->setStandardErrorFile(m_folder.filePath("errors"), QIODevice::Append);
    process->start(program, arguments);
    if (!process->waitForStarted())
        qFatal("Doesn't start: %s", qPrintable(program));
    // Each process has its own place on the heap, so this reference and the pointers in m_services
    // stay valid when the vector grows.
    return *m_processes.emplace_back(std::move(process));
}

void DeviceServices::start(const QString& service)
{
    // Another interpreter on the path wouldn't find the module.
    auto& process = startProcess(
        "/usr/bin/python3", { "-m", "dbusmock", "--system", "--template", templateOf(service) });
    m_services.emplace_back(service, &process);
    const BusService bus(QDBusConnection::systemBus(), service);
    await(qPrintable(service), [&] { return bus.isOffered(); });
    if (service != "org.bluez")
        return;
    // The name is taken a moment before the template is in place.
    await("hci0", [&] {
        try {
            // This throws until the template is in place. The first success ends the waiting, so
            // the adapter is added once.
            bus.call("/", "org.bluez.Mock", "AddAdapter", { "hci0", "computer" });
            return true;
        } catch (const AppError&) {
            return false;
        }
    });
}

void DeviceServices::restart(const QString& service)
{
    for (auto& [name, process] : m_services) {
        if (name == service) {
            process->terminate();
            process->waitForFinished();
            // Without its name the ended process is passed over by the next restart. start() adds
            // the new entry after the loop, so the vector doesn't grow while it is walked.
            name.clear();
        }
    }
    // The bus may notice its end a moment later.
    const BusService bus(QDBusConnection::systemBus(), service);
    await("its own end", [&] { return !bus.isOffered(); });
    start(service);
}

void DeviceServices::startSoundServer()
{
    const auto socket = m_folder.filePath("sound");
    qputenv("PULSE_SERVER", "unix:" + QFile::encodeName(socket));
    // "-n" skips the default script, so only the modules given with "-L" are loaded. The idle time
    // of -1 keeps the server running while nobody is connected.
    startProcess("pulseaudio",
        { "-n", "--daemonize=no", "--exit-idle-time=-1", "--use-pid-file=no", "-L",
            loudspeaker("left"), "-L", loudspeaker("right"), "-L",
            "module-null-source source_name=microphone", "-L",
            "module-native-protocol-unix auth-anonymous=1 socket=" + socket });
    await("the sound server", [&] { return QFile::exists(socket); });
}
