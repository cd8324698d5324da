/*
 * Runs real shells and small tools through ChildProcess and checks their exit codes, outputs,
 * surroundings and how whole process trees are ended. Most tests go through run(), which turns the
 * callback into a blocking wait. Tests that need a living child call start() themselves and watch
 * for files that the scripts create as signs of progress. Two tests also fork the test program, to
 * see what a killed or half-ended process leaves behind.
 */
#include "Platform/Base/Processes/ChildProcess.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Processes/InstanceLock.h"
#include "Platform/Base/Processes/ProcessFacts.h"
#include "Platform/Base/Processes/Successor.h"
#include "Platform/Base/Queues/Answer.h"
#include "Tests/Support/Patience.h"

#include <csignal>
#include <fcntl.h>
#include <QTemporaryDir>
#include <QTemporaryFile>
#include <QTest>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <thread>

using namespace std::chrono_literals;

class ChildProcessTest : public QObject {
    Q_OBJECT

    static ChildProcess::Result run(ChildProcess::Options options)
    {
        Answer<ChildProcess::Result> answer;
        // The callback owns a copy of the answer, and what is given to the copy arrives at the
        // wait below. A failed launch throws out of here instead of calling back.
        ChildProcess::start(
            std::move(options), [answer](const auto& result) { answer.give(result); });
        // Without a result after 60 seconds the exit code is -2, which no test expects, so a
        // hanging child becomes a failure and doesn't block the run.
        return answer.wait(60s).value_or(ChildProcess::Result { -2, {}, "no answer" });
    }

private Q_SLOTS:
    void results_data()
    {
        QTest::addColumn<QString>("script");
        QTest::addColumn<int>("exitCode");
        QTest::addColumn<QByteArray>("output");
        QTest::addColumn<QByteArray>("errors");

        // clang-format off
        QTest::newRow("both outputs") << "echo a; echo b >&2; exit 3" << 3 << QByteArray("a\n") << QByteArray("b\n");
        // For a process ended by a signal, the exit code is the number of the signal, here 9.
        QTest::newRow("killed") << "kill -KILL $$" << 9 << QByteArray() << QByteArray();
        // A child without a given input meets the end of file at once and doesn't read the input
        // of the test.
        QTest::newRow("input is empty") << "cat; echo end" << 0 << QByteArray("end\n") << QByteArray();
        // Counts the pipes among descriptors 3 and up. grep -c prints 0 and exits with 1 when
        // nothing matches, so an exit code of 1 is the good outcome here.
        QTest::newRow("no other file is inherited")
            << "for file in /proc/self/fd/*; do [ ${file##*/} -lt 3 ] || readlink $file; done | grep -c pipe" << 1
            << QByteArray("0\n") << QByteArray();
        // An ignored SIGPIPE would make it complain.
        QTest::newRow("signals are the usual ones") << "yes | head -1" << 0 << QByteArray("y\n") << QByteArray();
        // clang-format on
    }
    void results()
    {
        QFETCH(QString, script);
        // An ignored signal stays ignored across exec, so the child would inherit this unless
        // start() resets it. The default comes back right after the run.
        signal(SIGPIPE, SIG_IGN);
        const auto result = run({ .program = "/bin/bash", .arguments = { "-c", script } });
        signal(SIGPIPE, SIG_DFL);
        QTEST(result.exitCode, "exitCode");
        QTEST(result.output, "output");
        QTEST(result.errors, "errors");
    }

    void aCopyIsToldFromALog()
    {
        // In a process that has inherited no other file.
        const QTemporaryDir folder;
        // The shell opens descriptor 3 with the given redirection, creates "open" as a sign and
        // then becomes sleep, so that the process asked about is the one that holds the file.
        const auto isWriting = [&](const QString& redirection) {
            const auto child = ChildProcess::start(
                { .program = "/bin/bash",
                    .arguments = { "-c", "exec 3" + redirection + "; touch open; exec sleep 1000" },
                    .workingDirectory = folder.path() },
                [](const auto&) {});
            const auto sign = folder.filePath("open");
            const bool isOpen = QTest::qWaitFor([&] { return QFile::exists(sign); }, 60'000);
            const bool answer = ProcessFacts::isWritingFile(child->processId());
            child->terminateTree();
            // The sign is removed for the next call, which would otherwise find it before its own
            // shell has opened anything.
            return isOpen && QFile::remove(sign) && answer;
        };
        // What tells the two apart is the way of opening: a file opened to append counts as a log,
        // one opened with a plain > as a copy being written.
        QVERIFY(!isWriting(">>log"));
        QVERIFY(isWriting(">copy"));
    }

    void readsMuchOnBothOutputs()
    {
        // A million bytes are more than a pipe holds by default, and the shell keeps both outputs
        // open until both writers are done. A reader that emptied one output to its end before the
        // other would wait forever.
        const auto result = run({ .program = "/bin/bash",
            .arguments
            = { "-c", "head -c 1000000 /dev/zero & head -c 1000000 /dev/zero >&2; wait" } });
        QCOMPARE(result.output.size(), 1000000);
        QCOMPARE(result.errors.size(), 1000000);
    }

    void childrenThatWriteTooMuchDoAllOfTheirWork()
    {
        // Writes twice the limit. "done" follows only if head has succeeded, so it shows that the
        // writer was neither stopped nor cut off from its pipe at the limit; only the kept output
        // is cut.
        const auto tooMuch = QString::number(2 * ChildProcess::largestOutput);
        const auto result = run({ .program = "/bin/bash",
            .arguments = { "-c", "head -c " + tooMuch + " /dev/zero && echo done >&2" } });
        QVERIFY(result.isOutputCut);
        QCOMPARE(result.errors, "done\n");
    }

    void scriptsGoOnWhenTheirReaderIsKilled()
    {
        const QTemporaryDir folder;
        // The forked process plays the reader: it starts the script, waits until it has begun and
        // then kills itself.
        const auto reader = fork();
        if (reader == 0) {
            // The script waits until its parent is gone and then writes to both outputs. Because
            // of the &&, "end" appears only if both writes succeed without a reader.
            ChildProcess::start({ .program = "/bin/bash",
                                    .arguments = { "-c",
                                        "touch begun\n"
                                        "while kill -0 $PPID; do sleep 0.01; done\n"
                                        "/bin/echo a && /bin/echo b >&2 && touch end" },
                                    .workingDirectory = folder.path(),
                                    .endsWith = ChildProcess::Options::EndsWith::Process },
                {});
            // Before that it takes whoever looks after it then for its reader.
            while (!QFile::exists(folder.filePath("begun")))
                usleep(1000);
            // SIGKILL can't be handled, so no destructor or exit handler of the reader gets to
            // tidy up for the script.
            kill(getpid(), SIGKILL);
        }
        // Until it is waited for, the dead reader remains as a zombie, for which kill -0 still
        // succeeds. The script would loop on without this line.
        waitpid(reader, nullptr, 0);
        QTRY_VERIFY(QFile::exists(folder.filePath("end")));
    }

    void readsItsInput()
    {
        QTemporaryFile file;
        // The bytes must be in the file, not in Qt's buffer, before another descriptor reads them.
        QVERIFY(file.open() && file.write("given") == 5 && file.flush());
        // A descriptor opened anew starts at offset 0, while that of the QTemporaryFile stands
        // behind the 5 written bytes. It is moved into the options, so this test no longer owns
        // it.
        FileDescriptor input(open(qPrintable(file.fileName()), O_RDONLY | O_CLOEXEC));
        QCOMPARE(run({ .program = "/bin/cat", .input = std::move(input) }).output, "given");
    }

    void usesFolderAndEnvironment()
    {
        const auto result = run({ .program = "/usr/bin/env",
            .arguments = { "-S", "/bin/pwd" },
            .workingDirectory = "/usr/share",
            .environment = { { { "EMPTY", "" } } } });
        QCOMPARE(result.output, "/usr/share\n");
        // A given but empty map means no variables at all, not the inherited ones, so env prints
        // nothing.
        QCOMPARE(
            run({ .program = "/usr/bin/env", .environment = { QMap<QString, QString>() } }).output,
            "");
    }

    void endsAllThatDescendsFromIt_data()
    {
        QTest::addColumn<QString>("descendant");
        QTest::newRow("in its group") << "sleep 1000";
        // timeout moves into a process group of its own, so a signal to the group of the shell
        // doesn't reach it.
        QTest::newRow("in a group of its own") << "timeout 1000 sleep 1000";
        // The inner shell ignores SIGTERM and starts a new sleep whenever one ends, so asking
        // politely isn't enough to end it.
        QTest::newRow("that ignores it") << "timeout 1000 bash -c 'trap \"\" TERM; while :; do "
                                            "sleep 0.01; done'";
    }

    void endsAllThatDescendsFromIt()
    {
        QFETCH(QString, descendant);
        Answer<ChildProcess::Result> answer;
        const QTemporaryDir folder;
        const auto leftAlone = folder.filePath("left alone");
        // Besides the descendant, two processes are started that must survive. The first sleep
        // loses its parent when the subshell ends; the second process gets a session of its own by
        // setsid. Both write to /dev/null, so they don't hold the outputs open. Their ids are
        // collected in "part", which is renamed only when it has both, so whoever finds "left
        // alone" finds it complete.
        const auto child = ChildProcess::start(
            { .program = "/bin/bash",
                .arguments = { "-c",
                    "(sleep 1000 >/dev/null 2>&1 & echo $! >part); setsid bash -c 'echo $$ "
                    ">>part; mv part \"left alone\"; exec sleep 1000' >/dev/null 2>&1 & "
                        + descendant + " & sleep 1000; echo on" },
                .workingDirectory = folder.path() },
            [answer](const auto& result) { answer.give(result); });
        QTRY_VERIFY(QFile::exists(leftAlone));
        QVERIFY(child->isRunning());
        child->terminateTree();
        // The outputs close only when the grandchildren are gone, too.
        const auto result = answer.wait(60s);
        QVERIFY(result);
        // The result is that of the shell itself, which dies of SIGTERM in every row, even where a
        // descendant needed more.
        QCOMPARE(result->exitCode, SIGTERM);
        QVERIFY(!child->isRunning());
        // A further call after the end is allowed and changes nothing for the two survivors.
        child->terminate();

        const auto processes = Files::contents(leftAlone).trimmed().split('\n');
        QCOMPARE(processes.size(), 2);
        for (const auto& process : processes) {
            // toInt() gives 0 for what isn't a number, and kill() with 0 would hit the test's own
            // process group, so this check has to come before the kill.
            QVERIFY(process.toInt() > 0 && !ProcessFacts::hasEnded(process.toInt()));
            QCOMPARE(kill(process.toInt(), SIGKILL), 0);
        }
    }

    void throwsWhenItCannotStart()
    {
        QVERIFY_THROWS_EXCEPTION(AppError, run({ .program = "/nowhere/program" }));
        // QChar() is the null character, at which a C string ends. The program would get "/a" as
        // its argument, so the start is refused.
        const auto behindNull = QString("/a") + QChar() + "/b";
        QVERIFY_THROWS_EXCEPTION(
            AppError, run({ .program = "/bin/ls", .arguments = { behindNull } }));
    }

    /// Threads that wait for a disk outlive their process, be it killed or quit.
    void whatIsLeftOfAProcessKeepsNobodyFromStarting()
    {
        const QTemporaryDir folder;
        const auto path = folder.filePath("lock");
        const auto process = fork();
        if (process == 0) {
            // The raw system call ends only the main thread. The detached one stays in pause(), so
            // the process is neither gone nor able to run the destructor of its lock.
            const auto lock = InstanceLock::take(path);
            std::thread([] { pause(); }).detach();
            syscall(SYS_exit, 0);
        }
        // Such a remnant counts as ended, although it has a living thread and nobody has waited
        // for it yet.
        QTRY_VERIFY(ProcessFacts::hasEnded(process));
        {
            const auto lock = InstanceLock::take(path);
            QVERIFY(lock);
            // A second take fails while the first lock is held, even within the same process.
            QVERIFY(!InstanceLock::take(path));
        }
        kill(process, SIGKILL);
        waitpid(process, nullptr, 0);

        // So do programs that are being started from there.
        auto lock = InstanceLock::take(path);
        // The fork has copies of all open descriptors, that of the lock included, and keeps them
        // while it pauses.
        const auto child = fork();
        if (child == 0)
            pause();
        // Giving up the lock here must be enough, whatever the copy in the child still holds open.
        lock.reset();
        QVERIFY(InstanceLock::take(path));
        kill(child, SIGKILL);
        waitpid(child, nullptr, 0);

        const auto started = folder.filePath("started");
        // This only prepares the start. The program waits for letSuccessorStart(), which releases
        // it here while this process is still running.
        startAfterThisProcess("/usr/bin/touch", { started });
        QVERIFY(!QFile::exists(started));
        letSuccessorStart();
        QTRY_VERIFY(QFile::exists(started));
    }
};

QTEST_GUILESS_MAIN(ChildProcessTest)
#include "ChildProcessTest.moc"
