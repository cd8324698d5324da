/*
 * Writes through the loggers into temporary folders and compares what then lies on disk. The
 * rolling log gets its times from the test, so days pass without waiting, and limits of a few
 * bytes force FileLogger to rotate. Where a TestContainer is used it is created first, because the
 * loggers put their Logs folder into it. Some tests delete, replace or lose a file between two
 * writes and expect the next line to land at its path all the same.
 */
#include "Core/Logging/ActionLogger.h"
#include "Core/Logging/FileLogger.h"
#include "Core/Logging/LogManager.h"
#include "Core/Logging/ScriptLogger.h"
#include "Platform/Base/Files/RollingLogFile.h"
#include "Tests/Support/LostFiles.h"
#include "Tests/Support/TestContainer.h"

#include <QDir>
#include <QRegularExpression>
#include <QTest>
#include <thread>

namespace {

QString contents(const QString& path)
{
    QFile file(path);
    return file.open(QIODevice::ReadOnly) ? QString::fromUtf8(file.readAll()) : QString();
}

QStringList logFiles(const QString& folder)
{
    return QDir(folder).entryList(QDir::Files, QDir::Name);
}

}

class LogsTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void linesOfTheApplicationLog()
    {
        const TestContainer container;
        LogManager::shared().setup();
        // A second set-up replaces the first: no line stands twice.
        LogManager::shared().setup();
        // With this value the info and error lines are written and the debug line isn't, so two of
        // the three remain.
        Log::setLevels(7);
        Log::info("[Test] Loaded: ", 3, " items, ready: ", true);
        Log::debug("[Test] hidden");
        Log::error("[Test] Failed");

        const auto path = LogManager::shared().currentLogFilePath();
        QVERIFY(path && path->startsWith(container.path("Logs/LogsTest ")));
        const auto lines = QStringList(contents(*path).split('\n')).filter("[Test]");
        QCOMPARE(lines.size(), 2);
        const QRegularExpression format(
            R"(^\d{4}/\d\d/\d\d \d\d:\d\d:\d\d\.\d{3} \[INFO\] \[Test\] Loaded: 3 items, ready: 1$)");
        QVERIFY2(format.match(lines[0]).hasMatch(), qUtf8Printable(lines[0]));
        QVERIFY(lines[1].endsWith(" [ERROR] [Test] Failed"));

        const QDateTime time({ 2025, 3, 1 }, QTime(9, 15, 2, 5));
        // Level 3 has no name of its own and becomes OTHER; 5 milliseconds are padded to 005.
        QCOMPARE(
            LogManager::formatLogMessage({ 3, time, "?" }), "2025/03/01 09:15:02.005 [OTHER] ?");
    }

    void aNewApplicationLogEachDay()
    {
        const QTemporaryDir folder;
        const QDateTime start({ 2025, 3, 1 }, QTime(9, 0));
        // Older than the logs below but with another beginning, so clearing out old files must
        // leave it alone.
        QFile neighbour(folder.filePath("Tevolta_Plugin 2020-01-01 00-00-00.log"));
        QVERIFY(neighbour.open(QIODevice::WriteOnly));

        RollingLogFile(folder.path(), "Program").write("first start", start);
        // 86399 seconds after the start is one second short of a day, so a new object carries on
        // with the file it finds instead of beginning a second one.
        RollingLogFile(folder.path(), "Program").write("second start", start.addSecs(86399));
        QCOMPARE(contents(folder.filePath("Program 2025-03-01 09-00-00.log")),
            "first start\nsecond start\n");

        // Days 1 to 4 are March 2 to 5 at nine. The first comes exactly 86400 seconds after the
        // start and begins a new file; of the five logs then made, only the newest three stay.
        RollingLogFile running(folder.path(), "Program");
        for (int day = 1; day <= 4; ++day)
            running.write("line", start.addDays(day));
        QCOMPARE(logFiles(folder.path()),
            QStringList({ "Program 2025-03-03 09-00-00.log", "Program 2025-03-04 09-00-00.log",
                "Program 2025-03-05 09-00-00.log", "Tevolta_Plugin 2020-01-01 00-00-00.log" }));

        // Deleted by the user while the program runs.
        QVERIFY(QFile::remove(running.path()));
        running.write("again", start.addDays(4));
        QCOMPARE(contents(running.path()), "again\n");
    }

    void aFloodLeavesTheNewestLines()
    {
        const QTemporaryDir folder;
        const QDateTime start({ 2025, 3, 1 }, QTime(9, 0));
        constexpr int limit = 1000;
        RollingLogFile log(folder.path(), "Program", limit);
        // Lines have at most ten bytes with their line break. The file may pass the limit by a
        // line or so, but must be cut back during the writing and not only at the end.
        for (int number = 0; number < 10000; ++number) {
            log.write("line " + QString::number(number), start);
            QVERIFY(QFileInfo(log.path()).size() < limit + 20);
        }
        const auto lines = contents(log.path()).split('\n');
        // mid(5) skips the word and its space. Comparing the rebuilt line shows that the cut falls
        // between lines: a rest such as "ne 9950" would fail.
        const auto first = lines.first().mid(5).toInt();
        QVERIFY(first > 9000 && lines.first() == "line " + QString::number(first));
        // From first to 9999 without a gap, plus the empty piece behind the last line break: first
        // = 9950 gives 50 + 1 = 51.
        QCOMPARE(lines.size(), 10000 - first + 1);
    }

    void fileNames_data()
    {
        QTest::addColumn<QString>("key");
        QTest::addColumn<QString>("name");
        QTest::newRow("space and slash") << "My Script/2"
                                         << "My_Script_2";
        QTest::newRow("empty") << ""
                               << "unknown";
        QTest::newRow("Chinese") << "压缩图片"
                                 << "压缩图片";
        // The emoji takes two UTF-16 units, yet must give one underscore, not two.
        QTest::newRow("emoji is one character") << "a😀b"
                                                << "a_b";
        QTest::newRow("kept signs") << "../a-b_c"
                                    << ".._a-b_c";
        // 81 characters of three UTF-8 bytes make 243, which leaves room for endings such as
        // .log.1 in the 255 bytes common file systems allow.
        QTest::newRow("longer than a name may be") << QString(100, u'长') << QString(81, u'长');
    }
    void fileNames()
    {
        QFETCH(QString, key);
        QFETCH(QString, name);
        QCOMPARE(FileLogger::sanitizedKey(key), name);
    }

    void rotation()
    {
        const TestContainer container;
        FileLogger logger("Sized", 10, 2);
        const auto path = logger.filePath("key");
        logger.append("key", "0123456789");
        // Ten bytes equal the limit and don't exceed it, so this text joins the first file. The
        // size before the append decides, not the one after it.
        logger.append("key", "exactly full isn't too long\n");
        QVERIFY(!QFile::exists(path + ".1"));
        // The file is over ten bytes before each of these appends, so each one moves key.log to .1
        // and .1 to .2. With the last text, the file that began with the digits drops out.
        for (const QString text : { "second file\n", "third file.\n", "fourth file\n" })
            logger.append("key", text);
        QCOMPARE(logFiles(container.path("Logs/Sized")),
            QStringList({ "key.log", "key.log.1", "key.log.2" }));
        QCOMPARE(contents(path), "fourth file\n");
        QCOMPARE(contents(path + ".1"), "third file.\n");

        logger.clear("key");
        QVERIFY(logFiles(container.path("Logs/Sized")).isEmpty());
        logger.clear("never written");
    }

    void hugeEntriesLoseTheirMiddle()
    {
        const TestContainer container;
        FileLogger logger("Huge");
        logger.append("key", "first\n" + QString(100'000'000, 'x') + "\nlast\n");
        const auto text = logger.read("key");
        QVERIFY(text.size() < 11'000'000);
        QVERIFY(text.startsWith("first\nx"));
        QVERIFY(text.endsWith("x\nlast\n"));
    }

    void aFileThatCannotMoveKeepsItsText()
    {
        const TestContainer container;
        FileLogger logger("Stuck", 4, 1);
        const auto path = logger.filePath("key");
        // A folder that isn't empty can neither be deleted nor replaced.
        QVERIFY(QDir().mkpath(path + ".1/inside"));
        logger.append("key", "first\n");
        // Six bytes are over the limit of 4, so this append wants to rotate. As the move fails,
        // the text goes into the full file and neither entry is lost.
        logger.append("key", "second\n");
        QCOMPARE(contents(path), "first\nsecond\n");
    }

    void openFilesThatAreLost()
    {
        const TestContainer container;
        FileLogger texts("Texts");
        RollingLogFile program(container.path("Logs"), "Program");
        const QDateTime time({ 2025, 3, 1 }, QTime(9, 0));
        const auto programLog = container.path("Logs/Program 2025-03-01 09-00-00.log");
        const auto write = [&](const QString& line) {
            texts.append("text", line + '\n');
            program.write(line, time);
        };
        write("before");
        // A share was away.
        loseOpenFiles({ texts.filePath("text"), programLog });
        write("after");
        QCOMPARE(texts.read("text"), "before\nafter\n");
        QCOMPARE(contents(programLog), "before\nafter\n");

        // So editors save.
        for (const auto& path : { texts.filePath("text"), programLog })
            Files::replaceContents(path, "edited\n");
        // Goes behind the text that now stands at the path; a handle kept on a replaced file would
        // write where nobody looks.
        write("later");
        QCOMPARE(texts.read("text"), "edited\nlater\n");
        QCOMPARE(contents(programLog), "edited\nlater\n");
    }

    void lastLines_data()
    {
        QTest::addColumn<int>("lines");
        QTest::addColumn<QString>("text");
        QTest::newRow("all") << 0 << "a\nb\nc\n";
        // Split at line breaks, the text has the pieces a, b, c and an empty one; the last two
        // give c and its line break.
        QTest::newRow("the end counts as one") << 2 << "c\n";
        QTest::newRow("more than there are") << 100 << "a\nb\nc\n";
    }
    void lastLines()
    {
        QFETCH(int, lines);
        QFETCH(QString, text);
        const TestContainer container;
        FileLogger logger("Read");
        QCOMPARE(logger.read("key", lines), QString());
        logger.append("key", "a\nb\nc\n");
        QCOMPARE(logger.read("key", lines), text);
    }

    void clearingWhileOthersWrite()
    {
        const TestContainer container;
        FileLogger logger("Busy", 200, 2);
        std::atomic<bool> isDone = false;
        std::vector<std::thread> writers;
        for (int writer = 0; writer < 4; ++writer) {
            writers.emplace_back([&] {
                for (int line = 0; line < 500; ++line)
                    logger.append("key", "a whole line\n");
            });
        }
        std::thread cleaner([&] {
            while (!isDone)
                logger.clear("key");
        });
        for (auto& writer : writers)
            writer.join();
        // Set only after the writers have ended, so clearing competes with writing and rotating
        // the whole time.
        isDone = true;
        cleaner.join();

        // What is written now doesn't go to a file that was deleted.
        logger.append("key", "last\n");
        const auto text = logger.read("key");
        QVERIFY(text.endsWith("last\n"));
        // Without the final five characters and the whole lines nothing may be left: a torn line
        // would remain. How many lines are still there depends on timing and isn't checked.
        QCOMPARE(text.chopped(5).remove("a whole line\n"), QString());
    }

    void scriptBlocks()
    {
        const TestContainer container;
        ScriptLogger::shared().log("Full", "bash", "/tmp", { "/a", "/b" },
            QMap<QString, QString> { { "B", "2" }, { "A", "1" } }, 3, "output");
        // Empty values drop their lines; the exit code is written even when it is 0.
        ScriptLogger::shared().log("Bare", {}, {}, {}, {}, 0, {});
        const auto rule = QString("═").repeated(32) + '\n';

        const auto full = contents(container.path("Logs/Scripts/Full.log"));
        // The first 23 characters, as long as 2025/03/01 09:15:02.005, hold the changing time and
        // are skipped.
        QCOMPARE(full.mid(23),
            " [EXECUTE] 类型: bash 退出码: 3\n工作目录: /tmp\n选中文件: /a, /b\n"
            "环境变量: A=1, B=2\noutput\n"
                + rule);
        const auto bare = contents(ScriptLogger::shared().logFilePath("Bare"));
        QCOMPARE(bare.mid(23), " [EXECUTE] 退出码: 0\n" + rule);
    }

    void actionLines()
    {
        const TestContainer container;
        ActionLogger::shared().logSuccess("终端", "Terminal", { "/a", "/b" });
        ActionLogger::shared().logSuccess("终端", "Terminal");
        const auto lines = contents(container.path("Logs/Actions/actions.log")).split('\n');
        QCOMPARE(lines.size(), 3);
        QCOMPARE(lines[0].mid(23), " 终端 → Terminal [/a, /b]");
        QCOMPARE(lines[1].mid(23), " 终端 → Terminal");
    }
};

QTEST_GUILESS_MAIN(LogsTest)
#include "LogsTest.moc"
