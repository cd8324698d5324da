/*
 * Plays the desktop's notification service and checks what UserNotificationCenter sends to it and
 * makes of its signals. The server writes the calls it gets into a list, which the tests wait on,
 * and holds back the reply to Notify until a test hands out a number with answer(). Signals go out
 * through tell(). The tests therefore follow one order: post, wait for the call, answer, then
 * signal or compare.
 */
#include "Platform/Desktop/Dialogs/UserNotificationCenter.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/SessionBus.h"

#include <QDBusConnection>
#include <QDBusConnectionInterface>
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

    // The member still refers to the connection, so it closes, and the service name goes with it,
    // when m_bus is destroyed right after this body. The next test can then connect as "server"
    // anew.
    ~NotificationServer() override { QDBusConnection::disconnectFromBus("server"); }

    // Replies to the latest Notify alone, so a test has to answer one before the next arrives.
    void answer(uint number) { m_bus.send(m_question.createReply(number)); }
    void tell(const QString& signal, const QVariantList& arguments)
    {
        auto message = QDBusMessage::createSignal(
            "/org/freedesktop/Notifications", "org.freedesktop.Notifications", signal);
        message.setArguments(arguments);
        m_bus.send(message);
    }

    QStringList calls;
    QString name = "Some server";

public Q_SLOTS:
    Q_SCRIPTABLE QString GetServerInformation()
    {
        calls << "who";
        return name;
    }

    Q_SCRIPTABLE uint Notify(const QString&, uint replaced, const QString&, const QString& title,
        const QString&, const QStringList&, const QVariantMap&, int)
    {
        // Qt now sends no reply of its own, and the 0 returned below is dropped.
        setDelayedReply(true);
        m_question = message();
        calls << QString("%1 in place of %2").arg(title).arg(replaced);
        return 0;
    }

    Q_SCRIPTABLE void CloseNotification(uint number) { calls << QString("close %1").arg(number); }

private:
    // A connection apart from sessionBus() makes the server a participant of its own on the bus.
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

        // While the first call has no answer, nothing else may arrive. The number 7 then lets the
        // second post replace that notification, and the removal closes the same one.
        QTRY_COMPARE(server.calls, QStringList { "first in place of 0" });
        server.answer(7);
        QTRY_COMPARE(server.calls.size(), 2);
        server.answer(7);
        QTRY_COMPARE(server.calls.size(), 3);
        QCOMPARE(server.calls.mid(1), (QStringList { "second in place of 7", "close 7" }));
    }

    void aNameAtTheStartDoesNotTurnTheSentence()
    {
        NotificationServer server;
        const QString sentence = "“סבתא” failed", name = "סבתא";
        for (const auto& title : { sentence, name })
            UserNotificationCenter::real().post({ .title = title }, [](const auto&) {});
        QTRY_COMPARE(server.calls.size(), 2);
        const QString place = " in place of 0";
        // A text whose first strong letter is Hebrew would be laid out from right to left. The
        // sentence goes on in Latin letters, so a left-to-right mark is expected before it; the
        // name alone stays as it is.
        QCOMPARE(server.calls, QStringList({ u'\u200e' + sentence + place, name + place }));
    }

    void aWholeFileDoesNotKeepTheDesktopBusy()
    {
        NotificationServer server;
        UserNotificationCenter::real().post(
            { .title = QString(1'000'000, 'x') }, [](const auto&) {});
        QTRY_COMPARE(server.calls.size(), 1);
        QVERIFY(server.calls.first().size() < 5000);
    }

    /// The desktop of Xfce only closes what is clicked. Elsewhere that means "not now".
    void clicksLeadWhereTheNotificationSays_data()
    {
        QTest::addColumn<QString>("server");
        QTest::addColumn<QString>("clickTitle");
        QTest::addColumn<uint>("reason");
        QTest::addColumn<bool>("isClick");
        constexpr uint expired = 1;
        constexpr uint byUser = 2;
        QTest::newRow("clicked") << "Xfce Notify Daemon"
                                 << "News" << byUser << true;
        QTest::newRow("gone by itself") << "Xfce Notify Daemon"
                                        << "News" << expired << false;
        QTest::newRow("promises nothing") << "Xfce Notify Daemon"
                                          << "" << byUser << false;
        QTest::newRow("dismissed") << "gnome-shell"
                                   << "News" << byUser << false;
    }
    void clicksLeadWhereTheNotificationSays()
    {
        QFETCH(const QString, server);
        QFETCH(const QString, clickTitle);
        QFETCH(const uint, reason);
        QFETCH(const bool, isClick);
        NotificationServer desktop;
        desktop.name = server;
        QStringList clicks;
        DisposeBag bag;
        auto& center = UserNotificationCenter::real();
        center
            .observeClicks([&](const QString& identifier, const QString& button) {
                clicks << identifier + button;
            })
            .disposedBy(bag);
        for (const bool usesButton : { false, true }) {
            desktop.calls.clear();
            center.post({ .identifier = "news", .title = "new", .clickTitle = clickTitle },
                [](const auto&) {});
            // This has to be Notify, since answer() replies to the message kept there. A second
            // call follows the answer only if there is a click title.
            QTRY_COMPARE(desktop.calls.size(), 1);
            desktop.answer(7);
            QTRY_COMPARE(desktop.calls.size(), clickTitle.isEmpty() ? 1 : 2);
            deliverAll();
            if (usesButton)
                desktop.tell("ActionInvoked", { 7u, "default" });
            // The number is unsigned, as the signal's signature depends on the types in the list.
            desktop.tell("NotificationClosed", { 7u, reason });
            deliverAll();
        }
        // The first round only closes, the second invokes the default action and then closes. The
        // action counts in all rows, the closing where isClick is set, yet both together count
        // once: 1 + 1 makes 2, otherwise 0 + 1 makes 1. The button is empty, which leaves "news".
        QCOMPARE(clicks, QStringList(isClick ? 2 : 1, "news"));
    }

private:
    /// What was sent before this call is there when the bus answers, some of it in a queue.
    static void deliverAll()
    {
        // The blocking question to the bus comes back behind earlier messages. More rounds catch
        // what the handling of one round sends or queues in turn.
        for (int step = 0; step < 3; ++step) {
            QDBusConnection::sessionBus().interface()->registeredServiceNames();
            QCoreApplication::processEvents();
        }
    }

    // Declared before the bus, which is built with its path and has to end before the folder is
    // deleted.
    QTemporaryDir m_folder;
    SessionBus m_bus { m_folder.path() };
};

QTEST_GUILESS_MAIN(UserNotificationCenterTest)
#include "UserNotificationCenterTest.moc"
