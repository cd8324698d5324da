/*
 * Checks how the end of a process becomes a ProcessResult: which outputs are present, and what a
 * failed launch, a time limit or too much output turns into. Most tests use the blocking call, and
 * two use the forms with a callback. Scripts that leave something running write its process id
 * into a file of a TestContainer, from which processIn() reads it back.
 */
#include "Platform/Base/Processes/ProcessRunner.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Queues/Answer.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/Processes.h"
#include "Tests/Support/TestContainer.h"

#include <csignal>
#include <QTest>
#include <unistd.h>

using namespace std::chrono_literals;
using Text = std::optional<QString>;
// Lets the columns of a test table hold optional texts, so that an absent output, Text(), differs
// from an empty one, Text("").
Q_DECLARE_METATYPE(Text)

class ProcessRunnerTest : public QObject {
    Q_OBJECT

    static ProcessResult runScript(const QString& script, std::optional<double> timeout = 60)
    {
        return runProcessSync("/bin/bash", { "-c", script }, {}, {}, timeout);
    }

    /// The number that the script has written, once it is there.
    static pid_t processIn(const QString& file)
    {
        // The shell creates the file before echo writes to it, so its existence alone doesn't mean
        // that the number is there.
        const auto isWritten
            = [&] { return Files::exists(file) && !Files::contents(file).isEmpty(); };
        // 0 means that no number came. Callers must check for it before they pass the id on, as
        // kill() takes 0 for the whole process group.
        return comesTrue(isWritten) ? Files::contents(file).trimmed().toInt() : 0;
    }

private Q_SLOTS:
    void results_data()
    {
        QTest::addColumn<QString>("script");
        QTest::addColumn<int>("exitCode");
        QTest::addColumn<Text>("output");
        QTest::addColumn<Text>("stdout");
        QTest::addColumn<Text>("stderr");

        // clang-format off
        QTest::newRow("silent") << "exit 7" << 7 << Text() << Text("") << Text("");
        // The output joins both texts with a line break if neither is empty: "a" and "b" give
        // "a\nb", while "b" alone stays "b". It is absent, not empty, when there is nothing to
        // show.
        QTest::newRow("both") << "printf a; printf b >&2" << 0 << Text("a\nb") << Text("a") << Text("b");
        QTest::newRow("errors only") << "printf b >&2" << 0 << Text("b") << Text("") << Text("b");
        QTest::newRow("killed") << "kill -KILL $$" << 9 << Text() << Text("") << Text("");
        // FF never occurs in UTF-8. The output that has it becomes absent as a whole, and the
        // other one is not affected.
        QTest::newRow("not UTF-8") << "printf '\\xFF'; printf b >&2" << 0 << Text("b") << Text() << Text("b");
        // E4 B8 are the first two of three bytes. The beginning of a character isn't dropped or
        // replaced; it makes the whole text absent.
        QTest::newRow("cut-off character") << "printf '\\xE4\\xB8'" << 0 << Text() << Text() << Text("");
        // clang-format on
    }
    void results()
    {
        QFETCH(QString, script);
        const auto result = runScript(script);
        QTEST(static_cast<int>(result.exitCode), "exitCode");
        QTEST(result.output, "output");
        QTEST(result.stdout, "stdout");
        QTEST(result.stderr, "stderr");
    }

    void aPartOfTheOutputIsNoSuccess()
    {
        // The script itself exits with 0, but a million bytes exceed the limit, so the caller gets
        // -1 and the notice in place of the errors.
        const auto more = QString::number(ChildProcess::largestOutput + 1'000'000);
        const auto result = runScript("head -c " + more + " /dev/zero; exit 0");
        QCOMPARE(result.exitCode, -1);
        QCOMPARE(result.stderr, Text(ChildProcess::cutOutputText()));
    }

    void anEmptyEnvironmentIsNotAnAbsentOne()
    {
        qputenv("TEVOLTA_TEST", "inherited");
        QVERIFY(runProcessSync("/usr/bin/env").stdout->contains("TEVOLTA_TEST=inherited"));
        // Without a map, as above, the variables are inherited; with an empty one there are none.
        QCOMPARE(runProcessSync("/usr/bin/env", {}, {}, QMap<QString, QString>()).stdout, Text(""));
    }

    void reportsAFailedLaunchOnceAndLater()
    {
        std::mutex mutex;
        Answer<QString> answer;
        int calls = 0;
        {
            // The callback takes the same mutex. If runProcess() called it directly on this
            // thread, it would block on the lock held here, so the report has to come later and
            // from elsewhere.
            std::scoped_lock lock(mutex);
            runProcess("/nowhere/program", {}, {}, {}, true, [&](const ProcessResult& result) {
                std::scoped_lock lock(mutex);
                ++calls;
                answer.give(QString::number(result.exitCode) + ' ' + *result.output);
            });
        }
        QVERIFY(answer.wait(60s).value_or("nothing").startsWith("-1 Failed to launch: "));
        // The callback counts under the mutex and may still hold it just after giving the answer.
        std::scoped_lock lock(mutex);
        QCOMPARE(calls, 1);
    }

    void aTimeLimitEndsWhatTheShellHasStarted()
    {
        TestContainer container;
        const auto file = container.path("process");
        // wait keeps the shell alive until its sleep ends, so the limit of one second strikes
        // while both are running.
        const auto result = runScript("sleep 1000 & echo $! >" + file + "; wait", 1);
        QCOMPARE(result.exitCode, -1);
        QCOMPARE(result.output, Text("Process timed out after 1.0s"));
        const auto grandchild = processIn(file);
        QVERIFY(grandchild > 0);
        // The result may arrive a little before the grandchild is gone, so this is tried
        // repeatedly.
        QTRY_VERIFY(hasEnded(grandchild));
    }

    void whatRunsInTheBackgroundIsNotWaitedFor()
    {
        TestContainer container;
        const auto file = container.path("process");
        // The sleep inherits the outputs of the shell and keeps them open for 1000 seconds. The
        // result must therefore come with the end of the shell, holding what was written by then.
        const auto result = runScript("echo a; sleep 1000 & echo $! >" + file, 60);
        QCOMPARE(result.output, Text("a\n"));
        const auto background = processIn(file);
        QVERIFY(background > 0);
        QVERIFY(!hasEnded(background));
        // Nothing else ends this process, as the run has left it alone on purpose.
        kill(background, SIGTERM);
    }

    void aProcessMayBeTerminatedBeforeItsStart()
    {
        const auto process = std::make_shared<Process>(
            ChildProcess::Options { .program = "/bin/sleep", .arguments = { "1000" } });
        // The request is remembered: the start that follows reports SIGTERM and doesn't let the
        // sleep run its 1000 seconds.
        process->terminate();
        Answer<qint64> answer;
        startProcess(process, [answer](const auto& result) { answer.give(result.exitCode); });
        QCOMPARE(answer.wait(60s), std::optional<qint64>(SIGTERM));
    }
};

QTEST_GUILESS_MAIN(ProcessRunnerTest)
#include "ProcessRunnerTest.moc"
