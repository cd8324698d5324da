/*
 * Tests the helper's slower work: running programs, packing and unpacking archives, and
 * downloading from a local HTTP server. Replies may come later and from another thread, so each
 * test puts a copy of an Answer into the callback and waits on its own copy with a time limit.
 * Archives and downloads go through failureOf, which turns every outcome into one text to compare.
 * All tests share one helper, and the two that use the id "task" wait for their program to end
 * before they finish.
 */
#include "Platform/Base/Files/FileDescriptor.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Queues/Answer.h"
#include "Platform/Base/Queues/GlobalQueue.h"
#include "Tests/Support/HttpServer.h"
#include "Tests/Support/LogRecorder.h"
#include "Tests/Support/TestContainer.h"
#include "TevoltaHelper/Service/RootHelper.h"

#include <csignal>
#include <fcntl.h>
#include <QTest>

using namespace std::chrono_literals;

/// What the helper does at its own pace: programs, archives, downloads.
class RootHelperTasksTest : public QObject {
    Q_OBJECT

    using Text = std::optional<QString>;
    /// The call's own failure, or an empty text.
    static QString failureOf(const std::function<void(RootHelper::Reply<Outcome<bool>>)>& call)
    {
        // The callback owns a copy that shares the result, so a reply that comes after the time
        // limit still finds a valid Answer.
        const Answer<Outcome<bool>> answer;
        call([answer](const Outcome<bool>& outcome) { answer.give(outcome); });
        const auto outcome = answer.wait(60s);
        // Two layers: the outer one is empty when no reply came in time, the inner one tells
        // whether the call succeeded.
        if (!outcome)
            return "no reply";
        if (*outcome)
            return {};
        // Domain, code and text in one line, for example "RootHelper 404 HTTP status 404".
        const auto error = errorAs<AppError>(outcome->error());
        return error->domain() + ' ' + QString::number(error->code()) + ' ' + outcome->errorText();
    }

    RootHelper m_helper;

private Q_SLOTS:
    void launchesReplyWithStatusAndOutput()
    {
        const auto launch = [&](const QString& path, const QString& script) {
            const Answer<QString> answer;
            m_helper.launchAtPath(path, "/", QStringList { "-c", script }, std::nullopt, true,
                [answer](qint64 status, const Text& output, const Text& errors) {
                    // "absent" keeps a missing text apart from an empty one. A program that ran
                    // gives both texts, while one that could not start has no output, the status
                    // -1 and the reason in place of its errors.
                    answer.give(QString::number(status) + '|' + output.value_or("absent") + '|'
                        + errors.value_or("absent"));
                });
            return answer.wait(60s).value_or("no reply");
        };
        QCOMPARE(launch("/bin/bash", "pwd; echo b >&2; exit 3"), "3|/\n|b\n");
        QVERIFY(launch("/nowhere/program", "").startsWith("-1|absent|Failed to launch: "));
    }

    void aTaskCanBeCancelledOnce()
    {
        // The program would sleep far longer than the test waits, so only the cancel can bring
        // this answer. 15 is SIGTERM.
        const Answer<qint64> ended;
        m_helper.launchTaskWithTaskId("task", "/bin/sleep", std::nullopt, QStringList("1000"),
            std::nullopt, true,
            [ended](qint64 status, const Text&, const Text&) { ended.give(status); });
        // The second cancel finds a task that is ending or gone, and must still call back.
        for (int time = 0; time < 2; ++time) {
            const Answer<bool> cancelled;
            m_helper.cancelTaskWithTaskId("task", [cancelled] { cancelled.give(true); });
            QVERIFY(cancelled.wait(60s));
        }
        QCOMPARE(ended.wait(60s), std::optional<qint64>(15));
    }

    void aProgramOnASilentDiskHoldsNothingUp()
    {
        const TestContainer container;
        const auto program = container.path("program");
        // A copy of its own, because a write lease needs a file that belongs to the caller and
        // that nobody else has open.
        Files::copy("/usr/bin/sleep", program);
        // Until the lease is given back, whoever runs the program waits as for its disk.
        std::signal(SIGIO, SIG_IGN);
        const FileDescriptor file(::open(pathBytes(program).constData(), O_RDONLY | O_CLOEXEC));
        if (::fcntl(file.number(), F_SETLEASE, F_WRLCK) != 0)
            QSKIP("The disk of this test knows no leases");
        const Answer<qint64> ended;
        const Answer<bool> cancelled;
        // Posted to another thread, so that a launch that blocks makes the wait below time out
        // instead of hanging the test. Both calls run in one job, which guarantees that the cancel
        // comes after the launch.
        GlobalQueue::post([this, program, ended, cancelled] {
            m_helper.launchTaskWithTaskId("task", program, std::nullopt, QStringList("1000"),
                std::nullopt, true,
                [ended](qint64 status, const Text&, const Text&) { ended.give(status); });
            m_helper.cancelTaskWithTaskId("task", [cancelled] { cancelled.give(true); });
        });
        // The system itself ends the lease after 45 s.
        QVERIFY(cancelled.wait(30s));
        ::fcntl(file.number(), F_SETLEASE, F_UNLCK);
        // With the lease returned the program can start at last, but the cancel from before must
        // still hold: it ends with 15 instead of sleeping on.
        QCOMPARE(ended.wait(60s), std::optional<qint64>(15));
    }

    void archives()
    {
        const TestContainer container;
        // The quote and the spaces show that the name reaches the archive and comes back
        // unchanged. The folder "new" doesn't exist yet, so creating the archive has to make it.
        const auto file = container.path("it's a file");
        const auto archive = container.path("new/a.tar.gz");
        Files::replaceContents(file, "text");
        const auto create = [&](const QString& source, const QString& path, const Text& password) {
            return failureOf([&](auto reply) {
                m_helper.compressArchiveWithSourcePath(source, path, password, reply);
            });
        };
        const auto extract = [&](const QString& path) {
            return failureOf([&](auto reply) {
                m_helper.extractArchiveAtPath(path, container.path("target"), std::nullopt, reply);
            });
        };
        const LogRecorder log;
        // An empty password counts as none, while a real one is refused for this format further
        // down.
        QCOMPARE(create(file, archive, ""), "");
        QCOMPARE(extract(archive), "");
        QCOMPARE(Files::contents(container.path("target/it's a file")), "text");
        // Compares the whole log, so it has to come before the calls that are meant to fail.
        QCOMPARE(log.texts(),
            QStringList({ "[RootHelper] Archive created: " + archive,
                "[RootHelper] Archive extracted: " + archive + " -> "
                    + container.path("target") }));

        QCOMPARE(create(file, archive, "secret"),
            "RootHelper -1 Password protection is not supported for this archive format");
        QCOMPARE(create("/nowhere", archive, {}), "RootHelper -1 Source path not found: /nowhere");
        QCOMPARE(extract("/nowhere.zip"), "RootHelper -1 Archive file not found: /nowhere.zip");
        // The file exists but is no archive. Only the beginning is compared, which leaves the
        // wording of the reason open.
        QVERIFY(extract(file).startsWith("RootHelper 1 "));

        const Answer<QStringList> names;
        // Both failed attempts to create named this same archive, so the list also shows that they
        // left it as it was.
        m_helper.listArchiveAtPath(archive, std::nullopt,
            [names](const Outcome<QStringList>& outcome) { names.give(outcome.value()); });
        QCOMPARE(names.wait(60s).value_or(QStringList()), QStringList("it's a file"));
    }

    void downloads()
    {
        // Keeps requests to the local server from going through a proxy that the environment may
        // set.
        qputenv("no_proxy", "127.0.0.1");
        const HttpServer server([](const HttpServer::Request& request) -> HttpServer::Answer {
            if (request.path == "/missing")
                return { .status = 404, .body = "error page" };
            // The reply ends four bytes short, so the download has to notice that "half" is not
            // the whole file.
            if (request.path == "/broken")
                return { .body = "half", .missingBytes = 4 };
            // The contents tell whether the header given to the download arrived with the request.
            return { .body = request.headers.contains("X-Key: 1\r\n") ? "new" : "no key" };
        });
        const TestContainer container;
        const auto file = container.path("folder/file");
        const auto download = [&](const QString& url, const QString& path) {
            return failureOf([&](auto reply) {
                m_helper.downloadFileFromURL(
                    url, path, RootHelper::TextDictionary { { "X-Key", "1" } }, reply);
            });
        };
        QCOMPARE(download(server.url("/"), file), "");
        QCOMPARE(Files::contents(file), "new");
        QCOMPARE(download(server.url("/missing"), file), "RootHelper 404 HTTP status 404");
        QVERIFY(download(server.url("/broken"), file).startsWith("NSURLErrorDomain -1005 "));
        // Here the destination is the folder itself, which must not be replaced by the file.
        QVERIFY(download(server.url("/"), container.path("folder"))
                    .startsWith("NSCocoaErrorDomain 512 "));
        QCOMPARE(download("ftp://host/file", file), "RootHelper -1 Invalid URL: ftp://host/file");
        // After all the failures the first download is still intact, and no partial file or error
        // page lies beside it.
        QCOMPARE(Files::contents(file), "new");
        QCOMPARE(Files::list(container.path("folder")), QStringList("file"));
    }
};

QTEST_GUILESS_MAIN(RootHelperTasksTest)
#include "RootHelperTasksTest.moc"
