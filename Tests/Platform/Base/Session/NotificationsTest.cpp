/*
 * Lets separate processes exchange a stored message and notifications, and compares the lines they
 * print. main() either runs the tests or, if the first argument is "role", hands over to run(),
 * which listens, sends, does both or only posts "end". The environment tells each process its
 * container, and only those with the same one hear each other. Listeners print "ready" once they
 * observe, and "end" when they are told to quit.
 */
#include "Core/Logging/LogManager.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Session/DistributedNotificationCenter.h"
#include "Platform/Base/Session/UserDefaults.h"
#include "Platform/Base/Values/Json.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/TestContainer.h"

#include <cstdio>
#include <QCoreApplication>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QProcess>
#include <QRegularExpression>
#include <QTest>

/// Settings and notifications between real processes: the test starts itself in other roles.
class NotificationsTest : public QObject {
    Q_OBJECT

    static std::unique_ptr<QProcess> start(const QString& role, const QString& container)
    {
        auto process = std::make_unique<QProcess>();
        auto environment = QProcessEnvironment::systemEnvironment();
        // Must be set before the start, as the child gets its environment then.
        environment.insert("TEVOLTA_CONTAINER", container);
        process->setProcessEnvironment(environment);
        process->start(QCoreApplication::applicationFilePath(), { "role", role });
        return process;
    }
    static QByteArray outputAtEnd(QProcess& process)
    {
        // The text for a process that doesn't end matches no expected output, so a timeout shows
        // up in the comparison.
        return process.waitForFinished(patience) ? process.readAllStandardOutput()
                                                 : "still running";
    }

private Q_SLOTS:
    void reachEveryProcessOfTheContainer()
    {
        if (qEnvironmentVariableIsEmpty("DBUS_SESSION_BUS_ADDRESS"))
            QSKIP("There is no session bus");
        const TestContainer container;
        const TestContainer other;
        std::vector<std::unique_ptr<QProcess>> listeners;
        listeners.push_back(start("listen", container.path()));
        listeners.push_back(start("listen", container.path()));
        listeners.push_back(start("listen", other.path()));
        for (const auto& listener : listeners) {
            // Nothing may be sent before all listeners have registered, or they could miss it.
            QVERIFY(listener->waitForReadyRead(patience));
            QCOMPARE(listener->readLine(), "ready\n");
        }

        auto sender = start("send", container.path());
        // The sender has ended before "end" is posted, so listeners hear "stored" first.
        QCOMPARE(outputAtEnd(*sender), "");
        // Each container needs its own "end", because listeners don't hear that of the other one.
        for (const auto& folder : { container.path(), other.path() })
            QCOMPARE(outputAtEnd(*start("end", folder)), "");

        const auto first = outputAtEnd(*listeners[0]);
        const auto second = outputAtEnd(*listeners[1]);
        // Both hear it, and only one gets the message.
        const QByteArray taken = "heard 1, took {\"name\":\"中文\",\"number\":7}\nend\n";
        const QByteArray nothing = "heard 1, took nothing\nend\n";
        // Which listener is faster is open, so either may have taken the message, but not both or
        // neither.
        QVERIFY2((first == taken && second == nothing) || (first == nothing && second == taken),
            (first + second).constData());
        // The listener in the other container has heard only its own end.
        QCOMPARE(outputAtEnd(*listeners[2]), "end\n");

        const auto logs = container.path("Logs/");
        QByteArray log;
        // All log files are joined, so it doesn't matter which of them has the line.
        for (const auto& name : Files::list(logs))
            log += Files::contents(logs + name);
        static const QRegularExpression line(
            R"(^\d{4}/\d\d/\d\d \d\d:\d\d:\d\d\.\d{3} \[INFO\] \[Test\] took$)",
            QRegularExpression::MultilineOption);
        QVERIFY2(line.match(QString::fromUtf8(log)).hasMatch(), log.constData());
    }

    void staysInTheProcessWithoutABus()
    {
        const TestContainer container;
        auto environment = QProcessEnvironment::systemEnvironment();
        environment.insert("TEVOLTA_CONTAINER", container.path());
        // Without the address, the bus would still be looked for in the runtime folder, so both
        // variables have to go.
        environment.remove("DBUS_SESSION_BUS_ADDRESS");
        environment.remove("XDG_RUNTIME_DIR");
        QProcess process;
        process.setProcessEnvironment(environment);
        process.start(QCoreApplication::applicationFilePath(), { "role", "alone" });
        // "posted" comes before "heard": observers are called later from the event loop, not
        // within post(), even in the same process.
        QCOMPARE(outputAtEnd(process),
            "ready\nposted\nheard 1, took {\"name\":\"中文\",\"number\":7}\nend\n");
    }

    void onlyTheNamedSenderIsHeard()
    {
        auto& center = DistributedNotificationCenter::shared();
        const TestContainer container;
        QStringList heard;
        DisposeBag bag;
        const auto note = [&](const Notification& notification) {
            heard.append(notification.sender + ' ' + notification.info.text().value_or("nothing"));
        };
        // The third argument limits this observer to one sender; the next observer hears them all.
        center.observe("changed", note, "me").disposedBy(bag);
        auto ended = center.observe("changed", [&](const auto&) { heard.append("ended"); });
        center.post("changed", "1", "you");
        center.post("changed", "2", "me");
        center.post("other", "3", "me");
        center.post("changed", "4", "me");
        // It is disposed of after the posts but before the event loop has run, so even what was
        // already posted doesn't reach it.
        ended.dispose();
        // Still empty, because nothing is delivered before the event loop runs. After that, "1" is
        // left out for its sender and "3" for its name.
        QCOMPARE(heard, QStringList());
        QTRY_COMPARE(heard, QStringList({ "me 2", "me 4" }));
    }

    void damagedSettingsTakeNewOnes()
    {
        const TestContainer container;
        UserDefaults settings("domain");
        const auto file = container.path("Preferences/domain.plist");
        settings.setValue("old", 1);
        // The value must survive the loss of the file, which the copy beside it makes possible.
        Files::remove(file);
        QCOMPARE(settings.value("old"), std::optional(Value(1)));
        // Now the file exists but can't be read as settings, which must lead to the copy just the
        // same.
        Files::replaceContents(file, "bplist00");
        QCOMPARE(settings.value("old"), std::optional(Value(1)));
        Files::replaceContents(file + ".copy", "bplist00");
        // With both damaged the old value is lost, but the settings count as empty and not as
        // broken, so new ones can be stored.
        QVERIFY(!settings.value("old"));
        settings.setValue("new", 2);
        QCOMPARE(settings.value("new"), std::optional(Value(2)));
    }

    /// They name neither a container nor contents.
    void otherProgramsMayPost()
    {
        if (qEnvironmentVariableIsEmpty("DBUS_SESSION_BUS_ADDRESS"))
            QSKIP("There is no session bus");
        int heard = 0;
        DisposeBag bag;
        DistributedNotificationCenter::shared()
            .observe("changed", [&](const Notification&) { ++heard; })
            .disposedBy(bag);
        // Builds the bus message by hand, as another program would, without the help of the
        // notification center.
        const auto post = [](const QVariant& contents) {
            auto signal = QDBusMessage::createSignal("/net/brenlow/Tevolta/pro/Notifications",
                "net.brenlow.Tevolta.pro.Notifications", "Posted");
            signal << "changed"
                   << ""
                   << "" << contents;
            return QDBusConnection::sessionBus().send(signal);
        };
        QVERIFY(post(QVariantMap { { "not", "a text" } }));
        QVERIFY(post(""));
        // Both messages were sent, but only one is heard: a map in the place of the text is passed
        // over.
        QTRY_COMPARE(heard, 1);
    }
};

static void print(const QString& line)
{
    printf("%s\n", qUtf8Printable(line));
    // Output into a pipe is buffered in blocks. Without this, the test would see "ready" only when
    // the process ends.
    fflush(stdout);
}

static void send()
{
    UserDefaults("net.brenlow.test")
        .setValue("message", Value::dictionary({ { "name", "中文" }, { "number", 7 } }));
    // Comes after the message is stored, so that whoever hears it can find the message.
    DistributedNotificationCenter::shared().post("stored", 1);
}

static void listen()
{
    auto& center = DistributedNotificationCenter::shared();
    center.observe("stored", [](const Notification& notification) {
        // Reading and removing are one step, so of several listeners in a container just one gets
        // the message.
        const auto message = UserDefaults("net.brenlow.test").take("message");
        if (message)
            Log::info("[Test] took");
        print(QStringLiteral("heard %1, took %2")
                  .arg(Json::text(notification.info), message ? Json::text(*message) : "nothing"));
    });
    center.observe("end", [](const Notification&) {
        print("end");
        QCoreApplication::quit();
    });
    // Printed only when both observers are registered; the test takes it as the sign that it may
    // send.
    print("ready");
}

static int run(const QString& role, QCoreApplication& application)
{
    LogManager::shared().setup();
    if (role == "listen") {
        listen();
        return application.exec();
    }
    if (role == "send") {
        send();
        return 0;
    }
    if (role == "alone") {
        // Listening has to come first here as well, since the same process sends right afterwards.
        listen();
        send();
        print("posted");
    }
    // Reached by "alone" and by every role not named above, such as "end". Only "alone" goes on to
    // the event loop, where it hears its own two notifications and quits on the second.
    DistributedNotificationCenter::shared().post("end");
    return role == "alone" ? application.exec() : 0;
}

int main(int argc, char** argv)
{
    QCoreApplication application(argc, argv);
    const auto arguments = application.arguments();
    // value() gives an empty text if there is no such argument, so a start without arguments runs
    // the tests.
    if (arguments.value(1) == "role")
        return run(arguments.value(2), application);
    NotificationsTest test;
    return QTest::qExec(&test, argc, argv);
}

#include "NotificationsTest.moc"
