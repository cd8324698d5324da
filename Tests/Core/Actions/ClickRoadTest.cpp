/*
 * Checks that a click passed from one process reaches a script run on behalf of another, and that
 * messages sent before anyone listens are kept. The click test saves an item in a database, asks
 * one helper program to list and then choose it, and reads the outcome from files. Its data rows
 * swap the order of click and application start. The second test exercises the message channel
 * alone, within one process.
 */
#include "Core/Data/AppDatabase.h"
#include "Core/Data/MenuItem.h"
#include "Core/Data/MenuManager.h"
#include "Core/IPC/Wormhole.h"
#include "Platform/Base/Files/Files.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/TestContainer.h"

#include <QProcess>
#include <QTest>

/// A click in the file manager, from the stored item to its result, with a process on each side.
class ClickRoadTest : public QObject {
    Q_OBJECT

    static QString program(const QString& name)
    {
        // Both helper programs must sit in the same directory as the test binary.
        return QCoreApplication::applicationDirPath() + '/' + name;
    }

    static QString extension(const QStringList& arguments)
    {
        // Blocks until the helper exits, so in the second row the choice has been made before the
        // application starts.
        QProcess process;
        process.start(program("trial-extension"), arguments);
        process.waitForFinished();
        return QString::fromUtf8(process.readAllStandardOutput());
    }

private Q_SLOTS:
    void aClickReachesItsScript_data()
    {
        QTest::addColumn<bool>("isRunning");
        QTest::newRow("the application is running") << true;
        QTest::newRow("the click comes first") << false;
    }

    void aClickReachesItsScript()
    {
        QFETCH(bool, isRunning);
        TestContainer container;
        QTemporaryDir folder;
        const auto file = folder.filePath("a b.txt");
        Files::replaceContents(file, "text");
        MenuItem item("Road", ActionType::script);
        // Appending makes a repeated run visible: two runs would leave two lines and fail the
        // exact comparison below.
        item.scriptContent = "echo \"$1\" >> result";
        item.notifyType = NotifyType::none;
        AppDatabase database(container.path("Tevolta.db"), {});
        item = MenuManager(database).save(item);
        const auto id = QString::number(*item.id);

        QProcess application;
        const auto start = [&] {
            application.start(program("trial-application"), {});
            QVERIFY(application.waitForStarted());
        };
        if (isRunning)
            start();
        QVERIFY(extension({ folder.path(), file }).contains(id + "  Road"));
        extension({ "--choose", id, folder.path(), file });
        if (!isRunning)
            start();

        const auto result = folder.filePath("result");
        // The script runs outside this process, so the log is polled for before the result is
        // read.
        QTRY_VERIFY(Files::exists(container.path("Logs/Actions/actions.log")));
        QCOMPARE(Files::contents(result), file.toUtf8() + '\n');
        QVERIFY(Files::contents(container.path("Logs/Scripts/Road.log")).contains(file.toUtf8()));
        application.terminate();
        application.waitForFinished();
    }

    void earlyMessagesWaitInOrder()
    {
        const TestContainer container;
        Wormhole wormhole;
        wormhole.passMessage(Value::dictionary({ { "itemId", 1 } }), "test");
        wormhole.passMessage(Value::dictionary({ { "itemId", 2 } }), "test");
        Value::List received;
        wormhole.listenForMessage("test", [&](const Value::List& messages) {
            for (const auto& message : messages)
                received.append(message["itemId"]);
        });
        // Compared without waiting: messages 1 and 2 must arrive during the listenForMessage call
        // itself, while message 3 may arrive later through the event loop.
        QCOMPARE(received, Value::List({ 1, 2 }));
        wormhole.passMessage(Value::dictionary({ { "itemId", 3 } }), "test");
        QTRY_COMPARE(received, Value::List({ 1, 2, 3 }));
    }
};

QTEST_GUILESS_MAIN(ClickRoadTest)
#include "ClickRoadTest.moc"
