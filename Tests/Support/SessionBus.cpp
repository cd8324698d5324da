#include "Tests/Support/SessionBus.h"

#include "Platform/Base/FileManager.h"
#include "Tests/Support/Patience.h"

#include <QTest>

SessionBus::SessionBus(const QString& dataFolder)
{
    qputenv("XDG_DATA_HOME", dataFolder.toLocal8Bit());
    FileManager::makeFolder(dataFolder);
    const auto socket = dataFolder + "/bus";
    ChildProcess::Options options;
    options.program = "/usr/bin/dbus-daemon";
    options.arguments = { "--session", "--nofork", "--address=unix:path=" + socket };
    options.capturesOutput = false;
    m_daemon = ChildProcess::start(options, {});
    if (!QTest::qWaitFor([&] { return FileManager::exists(socket); }, patience))
        qFatal("The session bus doesn't start");
    qputenv("DBUS_SESSION_BUS_ADDRESS", "unix:path=" + socket.toLocal8Bit());
}

SessionBus::~SessionBus() { m_daemon->terminate(); }
