/*
 * Sends crash reports, events and signals to an HTTP server inside the test process and checks
 * what arrives there. The server's handler turns each request into a record in a list that the
 * tests search by type, under a mutex. Two tests start this same executable again with an address
 * in CRASH_REPORTS_DSN; main() then plays the reporting program instead of running the tests, so
 * that a real crash and a real exit are seen from outside.
 */
#include "Core/Analytics/Analytics.h"
#include "Core/Analytics/CrashReportClient.h"
#include "Core/Analytics/SignalClient.h"
#include "Platform/Base/Bundle.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Base/Values/Json.h"
#include "Tests/Support/HttpServer.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/TestContainer.h"

#include <csignal>
#include <mutex>
#include <QDir>
#include <QProcess>
#include <QTest>

/// Reports on their way to a server of this machine.
class CrashReportsTest : public QObject {
    Q_OBJECT

    std::mutex m_mutex;
    // Declared before the server, as is the mutex, so that both exist before its handler can run
    // and outlive it.
    Value::List m_records;
    HttpServer m_server { [this](const HttpServer::Request& request) {
        std::scoped_lock lock(m_mutex);
        auto record = Json::parse(request.body);
        record.insert("path", QString::fromUtf8(request.path));
        record.insert("isAuthorized", request.headers.contains("Bearer abc"));
        m_records.append(record);
        return HttpServer::Answer {};
    } };

    QString dsn() const { return m_server.url("/7").replace("://", "://abc@"); }

    // Gives a copy of the first record of that type, made under the lock, or nothing yet, so that
    // QTRY_VERIFY can ask again.
    std::optional<Value> record(const QString& type)
    {
        std::scoped_lock lock(m_mutex);
        for (const auto& record : m_records) {
            if (record["type"] == Value(type))
                return record;
        }
        return std::nullopt;
    }

public:
    /// What a program with crash reports does in the end.
    static int runAndEnd(const QString& dsn, const QString& end)
    {
        auto* client = new CrashReportClient({ .dsn = dsn,
            .environment = "test",
            .release = "tevolta-pro@1+2",
            .farewellLimit = std::chrono::minutes(1) });
        client->start();
        if (end == "crash")
            return std::raise(SIGSEGV);
        // Posted so that it runs inside exec(); an exit() before the loop has started has no
        // effect.
        MainQueue::post([] { QCoreApplication::exit(); });
        return QCoreApplication::exec();
    }

private:
    QProcess::ExitStatus runProgram(const QString& end) const
    {
        QProcess program;
        // A process environment replaces the inherited one, so it starts from a copy of the
        // system's.
        auto environment = QProcessEnvironment::systemEnvironment();
        environment.insert("CRASH_REPORTS_DSN", dsn());
        program.setProcessEnvironment(environment);
        program.start(QCoreApplication::applicationFilePath(), { end });
        program.waitForFinished();
        return program.exitStatus();
    }

private Q_SLOTS:
    void aCrashIsReportedByTheNextStart()
    {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
        QSKIP("The sanitizer handles crashes");
#endif
        const TestContainer container;
        QCOMPARE(runProgram("crash"), QProcess::CrashExit);
        QVERIFY(!record("crash"));

        auto* client = new CrashReportClient({ .dsn = dsn(), .environment = "test" });
        client->start();
        QTRY_VERIFY(record("crash"));
        const auto crash = *record("crash");
        // 11 is SIGSEGV. The release is that of the run that crashed, since this client is given
        // none.
        QVERIFY(crash["message"].text()->startsWith("signal 11\ntevolta-pro@1+2\n"));
        QCOMPARE(crash["path"], Value("/7/events"));
        QCOMPARE(crash["isAuthorized"], Value(true));
    }

    void theEndOfASessionIsReportedBeforeTheProcessHasGone()
    {
        const TestContainer container;
        QCOMPARE(runProgram("quit"), QProcess::NormalExit);
        // Asked once and without waiting: the record has to be here when the process has ended.
        QVERIFY(record("session.end"));
    }

    void theExtensionReportsToTheSamePlace()
    {
        const auto address = Bundle::main().setting("TVLCrashReportDSN");
        QVERIFY(address);
        QCOMPARE(Bundle::main().plugIns().first().setting("TVLCrashReportDSN"), address);
    }

    void homeFoldersAndCancelledEventsStayHere()
    {
        auto* client = new CrashReportClient({ .dsn = dsn(),
            .environment = "test",
            .isDropped = [](const auto& event) { return event.message == "dropped"; } });
        client->addBreadcrumb("files", "opened " + QDir::homePath(), Analytics::Level::Info);
        client->capture({ .type = "first", .message = "dropped" });
        client->capture(
            { .type = "second", .message = "in " + QDir::homePath() }, { { "action", "save" } });
        // The event to be dropped was captured first, so once the second is here the first would
        // normally have come too.
        QTRY_VERIFY(record("second"));
        const auto second = *record("second");
        QVERIFY(!record("first"));
        QCOMPARE(second["message"], Value("in ~"));
        QCOMPARE(second["extra"]["action"], Value("save"));
        QCOMPARE(second["breadcrumbs"].list()->first()["message"], Value("opened ~"));
    }

    void signalsCarryTheirParameters()
    {
        auto* client = new SignalClient(m_server.url("/signals"), "APP");
        client->send("menu.executed", { { "action_type", "script" } });
        QTRY_VERIFY(record("menu.executed"));
        QCOMPARE((*record("menu.executed"))["payload"]["action_type"], Value("script"));
        // Without an address, sending must simply return.
        SignalClient({}, "APP").send("off", {});
    }
};

int main(int argc, char** argv)
{
    const QCoreApplication application(argc, argv);
    // Only the programs started by runProgram() are meant to have this variable; their first
    // argument says how to end.
    if (const auto dsn = qEnvironmentVariable("CRASH_REPORTS_DSN"); !dsn.isEmpty())
        return CrashReportsTest::runAndEnd(dsn, QString::fromUtf8(argv[1]));
    CrashReportsTest test;
    return QTest::qExec(&test, argc, argv);
}

#include "CrashReportsTest.moc"
