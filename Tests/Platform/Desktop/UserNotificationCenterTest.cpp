#include "Platform/Desktop/Dialogs/UserNotificationCenter.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/SessionBus.h"

#include <QDBusConnection>
#include <QDBusContext>
#include <QDBusMessage>
#include <QTemporaryDir>
#include <QTest>

namespace {

/// The desktop's service for notifications. It answers when the test says so.
class NotificationServer : public QObject, protected QDBusContext {
    Q_OBJECT
    Q_CLASSINFO("D-Bus Interface", "org.freedesktop.Notifications")

public:
    NotificationServer()
    {
        m_bus.registerObject(
            "/org/freedesktop/Notifications", this, QDBusConnection::ExportScriptableSlots);
        m_bus.registerService("org.freedesktop.Notifications");
    }

    void answer(uint number) { m_bus.send(m_question.createReply(number)); }

    QStringList calls;

public Q_SLOTS:
    Q_SCRIPTABLE uint Notify(const QString&, uint replaced, const QString&, const QString& title,
        const QString&, const QStringList&, const QVariantMap&, int)
    {
        setDelayedReply(true);
        m_question = message();
        calls << QString("%1 in place of %2").arg(title).arg(replaced);
        return 0;
    }

    Q_SCRIPTABLE void CloseNotification(uint number) { calls << QString("close %1").arg(number); }

private:
    QDBusConnection m_bus = QDBusConnection::connectToBus(QDBusConnection::SessionBus, "server");
    QDBusMessage m_question;
};

}

class UserNotificationCenterTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void whatFollowsBeforeTheAnswerReachesTheSameNotification()
    {
        NotificationServer server;
        auto& center = UserNotificationCenter::real();
        center.post({ .identifier = "news", .title = "first" }, [](const auto&) {});
        center.post({ .identifier = "news", .title = "second" }, [](const auto&) {});
        center.remove("news");

        QTRY_COMPARE(server.calls, QStringList { "first in place of 0" });
        server.answer(7);
        QTRY_COMPARE(server.calls.size(), 2);
        server.answer(7);
        QTRY_COMPARE(server.calls.size(), 3);
        QCOMPARE(server.calls.mid(1), (QStringList { "second in place of 7", "close 7" }));
    }

private:
    QTemporaryDir m_folder;
    SessionBus m_bus { m_folder.path() };
};

QTEST_GUILESS_MAIN(UserNotificationCenterTest)
#include "UserNotificationCenterTest.moc"
