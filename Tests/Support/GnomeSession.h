#pragma once

#include "Tests/Support/Patience.h"

#include <atomic>
#include <QDBusConnection>
#include <QDBusContext>
#include <QDBusMessage>
#include <QThread>

/// Plays GNOME's session, which programs ask to stay awake or not to end. Other tests may play it
/// on the same bus, and ask whoever does.
class GnomeSession : public QObject, protected QDBusContext {
    Q_OBJECT
    Q_CLASSINFO("D-Bus Interface", "org.gnome.SessionManager")

public:
    GnomeSession()
    {
        m_thread.start();
        moveToThread(&m_thread);
        m_bus.registerObject(
            "/org/gnome/SessionManager", this, QDBusConnection::ExportScriptableSlots);
        comesTrue([this] { return m_bus.registerService("org.gnome.SessionManager"); });
    }
    ~GnomeSession() override
    {
        m_bus.unregisterObject("/org/gnome/SessionManager");
        QDBusConnection::disconnectFromBus("session");
        m_thread.quit();
        m_thread.wait();
    }

    std::atomic<uint> prevented = 0;

    /// Returns when all that this test has asked for has come.
    void hearAll() const
    {
        auto request = QDBusMessage::createMethodCall("org.gnome.SessionManager",
            "/org/gnome/SessionManager", "org.gnome.SessionManager", "Uninhibit");
        request << 0U;
        QDBusConnection::sessionBus().call(request);
    }

public Q_SLOTS:
    Q_SCRIPTABLE uint Inhibit(const QString&, uint, const QString& reason, uint actions)
    {
        // It refuses to do so without one.
        if (isAskedByThisTest() && !reason.isEmpty())
            prevented = actions;
        return 7;
    }
    Q_SCRIPTABLE void Uninhibit(uint number)
    {
        if (isAskedByThisTest() && number == 7)
            prevented = 0;
    }

private:
    bool isAskedByThisTest() const
    {
        return message().service() == QDBusConnection::sessionBus().baseService();
    }

    QThread m_thread;
    QDBusConnection m_bus = QDBusConnection::connectToBus(QDBusConnection::SessionBus, "session");
};
