#include "Tests/Support/SessionBus.h"

SessionBus::SessionBus(const QString& dataFolder)
{
    qputenv("XDG_DATA_HOME", dataFolder.toLocal8Bit());
    m_daemon.setProcessChannelMode(QProcess::ForwardedErrorChannel);
    m_daemon.start("dbus-daemon", { "--session", "--nofork", "--print-address=1" });
    if (!m_daemon.waitForReadyRead())
        qFatal("The session bus doesn't start");
    qputenv("DBUS_SESSION_BUS_ADDRESS", m_daemon.readLine().trimmed());
}

SessionBus::~SessionBus()
{
    m_daemon.terminate();
    m_daemon.waitForFinished();
}
