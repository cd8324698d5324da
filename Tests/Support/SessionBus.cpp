#include "Tests/Support/SessionBus.h"

#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Processes/ProcessRunner.h"
#include "Tests/Support/Processes.h"

#include <csignal>
#include <thread>

SessionBus::SessionBus(const QString& dataFolder)
{
    qputenv("XDG_DATA_HOME", dataFolder.toLocal8Bit());
    Files::makeFolder(dataFolder);
    const auto address = "unix:path=" + dataFolder + "/bus";
    // With --fork it returns when the bus takes connections. The socket alone is there earlier.
    const auto start = runProcessSync(
        "/usr/bin/dbus-daemon", { "--session", "--fork", "--print-pid", "--address=" + address });
    m_process = start.stdout.value_or(QString()).trimmed().toInt();
    if (m_process == 0)
        qFatal("The session bus doesn't start: %s", qUtf8Printable(start.output.value_or("")));
    qputenv("DBUS_SESSION_BUS_ADDRESS", address.toLocal8Bit());
    // The display may still name the bus of an earlier test, where programs would tell of their
    // windows to nobody.
    if (qEnvironmentVariableIsSet("DISPLAY"))
        run("xprop", { "-root", "-remove", "AT_SPI_BUS" });
}

SessionBus::~SessionBus()
{
    ::kill(m_process, SIGTERM);
    // It takes its socket away, while whoever owns the folder would like to empty it.
    while (!hasEnded(m_process))
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
}
