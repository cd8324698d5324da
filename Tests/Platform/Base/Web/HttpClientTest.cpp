#include "Platform/Base/Web/HttpClient.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Queues/Answer.h"
#include "Tests/Support/HttpServer.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/SessionBus.h"
#include "Tests/Support/TestContainer.h"

#include <QDBusConnection>
#include <QScopeGuard>
#include <QTemporaryDir>
#include <QTest>

using namespace std::chrono_literals;

/// Plays the desktop's service that knows the network settings.
class NetworkSettings : public QObject {
    Q_OBJECT
    Q_CLASSINFO("D-Bus Interface", "org.freedesktop.portal.ProxyResolver")

public:
    explicit NetworkSettings(QString proxy)
        : m_proxy(std::move(proxy))
    {
        m_bus.registerObject(
            "/org/freedesktop/portal/desktop", this, QDBusConnection::ExportScriptableSlots);
        m_bus.registerService("org.freedesktop.portal.Desktop");
    }
    void stop() { QDBusConnection::disconnectFromBus("portal"); }

    QStringList asked;

public Q_SLOTS:
    Q_SCRIPTABLE QStringList Lookup(const QString& url)
    {
        asked << url;
        return { m_proxy, "direct://" };
    }

private:
    const QString m_proxy;
    QDBusConnection m_bus = QDBusConnection::connectToBus(QDBusConnection::SessionBus, "portal");
};

/// The word "packed".
static const auto gzipped
    = QByteArray::fromHex("1f8b08000000000002032b484cce4e4d010010b4f62106000000");

class HttpClientTest : public QObject {
    Q_OBJECT

    /// Answers by path; "/echo" tells what was sent.
    HttpServer m_server { [this](const HttpServer::Request& request) -> HttpServer::Answer {
        if (request.path == "/echo")
            return { .body = request.method + '\n' + request.headers + request.body };
        if (request.path == "/moved")
            return { .status = 302, .body = "moved", .headers = "Location: /page\r\n" };
        if (request.path == "/neighbour")
            return { .status = 302, .headers = "Location: " + neighbour().toUtf8() + "\r\n" };
        if (request.path == "/circle")
            return { .status = 302, .headers = "Location: /circle\r\n" };
        if (request.path.startsWith("/echo/"))
            return { .status = request.path.mid(6).toInt(), .headers = "Location: /echo\r\n" };
        if (request.path == "/to-a-file")
            return { .status = 302, .headers = "Location: file:///etc/hostname\r\n" };
        if (request.path == "/nowhere")
            return { .status = 302, .body = "moved" };
        if (request.path == "/no-http")
            return { .body = "Who is there?\n", .isHttp = false };
        if (request.path == "/half-headers")
            return { .body = "HTTP/1.1 200 OK\r\nContent-Ty", .isHttp = false };
        if (request.path == "/unchanged")
            return { .status = 304 };
        if (request.path == "/missing")
            return { .status = 404, .body = "error page" };
        if (request.path == "/broken")
            return { .body = "half", .missingBytes = 4 };
        if (request.path == "/archive.tar.gz" || request.path == "/packed")
            return { .body = gzipped, .headers = "Content-Encoding: gzip\r\n" };
        if (request.path == "/members") {
            if (request.headers.contains("\r\nAuthorization: Digest username=\"me\""))
                return { .body = "in " + request.body };
            return { .status = 401,
                .body = "out",
                .headers = "WWW-Authenticate: Digest realm=\"x\", nonce=\"y\", qop=\"auth\"\r\n" };
        }
        if (request.path == "/order") {
            ++m_orders;
            return { .status = 303, .headers = "Location: /members\r\n" };
        }
        if (request.path == "/silent") {
            m_release.wait();
            return {};
        }
        return { .body = "page",
            .headers = "x-several: a\r\nX-Several: b\r\nset-cookie: seen=1\r\n" };
    } };
    std::atomic<int> m_orders = 0;
    Answer<bool> m_release;
    const QTemporaryDir m_data;
    const SessionBus m_bus { m_data.path() };

    static HttpError::Reason reasonOf(const HttpRequest& request)
    {
        try {
            HttpClient::perform(request);
            return HttpError::Other;
        } catch (const HttpError& error) {
            return error.reason;
        }
    }

    /// The same server by another name.
    QString neighbour() const { return m_server.url("/echo").replace("127.0.0.1", "localhost"); }

private Q_SLOTS:
    void initTestCase() { qputenv("no_proxy", "127.0.0.1,localhost"); }

    void sendsMethodHeadersAndBody()
    {
        HttpRequest request { .url = m_server.url("/echo"), .method = "POST", .body = "text" };
        request.headers.set("content-type", "wrong");
        request.headers.set("Content-Type", "application/json");
        request.headers.set("Content-Length", "999");
        const auto post = HttpClient::perform(request).body;
        QVERIFY(post.startsWith("POST\n"));
        QVERIFY(post.endsWith("\r\n\r\ntext"));
        QVERIFY(post.contains("Content-Type: application/json\r\n"));
        QVERIFY(!post.contains("wrong") && !post.contains(" 999\r\n"));

        // Some disks tell no size.
        request.attachment = { .file = "/proc/version", .ending = "end" };
        QVERIFY(
            HttpClient::perform(request).body.endsWith(Files::contents("/proc/version") + "end"));

        for (const auto* method : { "DELETE", "PUT", "GET" }) {
            const auto answer
                = HttpClient::perform({ .url = m_server.url("/echo"), .method = method });
            QVERIFY(answer.body.startsWith(QByteArray(method) + '\n'));
        }
        QCOMPARE(
            HttpClient::perform({ .url = m_server.url("/page"), .method = "HEAD" }).status, 200);
    }

    void answersWithStatusHeadersAndBody()
    {
        const auto page = HttpClient::perform({ .url = m_server.url("/page") });
        QCOMPARE(page.status, 200);
        QCOMPARE(page.body, "page");
        QCOMPARE(page.headers.value("X-Several"), "a, b");
        QVERIFY(
            HttpClient::perform({ .url = m_server.url("/echo") }).body.contains("Cookie: seen=1"));
        HttpRequest withOwn { .url = m_server.url("/echo") };
        withOwn.headers.set("cookie", "seen=2");
        QVERIFY(!HttpClient::perform(withOwn).body.contains("seen=1"));
        QCOMPARE(HttpClient::perform({ .url = m_server.url("/missing") }).status, 404);
    }

    void cookiesGoToTheirOwnServer()
    {
        HttpClient::perform({ .url = m_server.url("/page") });
        for (const auto& host : { QUrl(m_server.url("/")).authority(), QString("other.example") }) {
            HttpRequest request { .url = m_server.url("/neighbour") };
            request.headers.set("Host", host);
            QVERIFY(!HttpClient::perform(request).body.contains("Cookie:"));
            QVERIFY(!HttpClient::perform({ .url = neighbour() }).body.contains("Cookie:"));
            const auto own = HttpClient::perform({ .url = m_server.url("/echo") });
            QVERIFY(own.body.contains("Cookie: seen=1"));
        }
    }

    /// As cameras and calendar servers ask for.
    void logsInAsTheServerWants()
    {
        const auto address = m_server.url("/members").replace("//", "//me:secret@");
        QCOMPARE(HttpClient::perform({ .url = address }).body, "in ");
        QCOMPARE(HttpClient::perform({ .url = address, .method = "POST", .body = "text" }).body,
            "in text");
        QCOMPARE(HttpClient::perform({ .url = m_server.url("/members") }).status, 401);

        // A form that was taken before another page asked.
        const auto order = m_server.url("/order").replace("//", "//me:secret@");
        HttpClient::perform({ .url = order, .method = "POST", .body = "a cake" });
        QCOMPARE(m_orders, 1);
    }

    void followsRedirectsWhenAsked()
    {
        QCOMPARE(HttpClient::perform({ .url = m_server.url("/moved") }).body, "page");
        const auto answer
            = HttpClient::perform({ .url = m_server.url("/moved"), .followsRedirects = false });
        QCOMPARE(answer.status, 302);
        QCOMPARE(answer.body, "moved");
        QCOMPARE(answer.headers.value("Location"), "/page");
    }

    void redirectsKeepOrDropTheRequest_data()
    {
        QTest::addColumn<QString>("method");
        QTest::addColumn<int>("status");
        QTest::addColumn<QByteArray>("next");
        QTest::addColumn<bool>("keepsBody");

        QTest::newRow("form") << "POST" << 302 << QByteArray("GET") << false;
        QTest::newRow("moved form") << "POST" << 308 << QByteArray("POST") << true;
        QTest::newRow("moved file") << "PUT" << 301 << QByteArray("PUT") << true;
        QTest::newRow("file elsewhere") << "PUT" << 302 << QByteArray("PUT") << true;
        QTest::newRow("page about a file") << "PUT" << 303 << QByteArray("GET") << false;
        QTest::newRow("page about a deletion") << "DELETE" << 303 << QByteArray("GET") << false;
    }
    void redirectsKeepOrDropTheRequest()
    {
        QFETCH(QString, method);
        QFETCH(int, status);
        QFETCH(bool, keepsBody);
        const auto path = "/echo/" + QString::number(status);
        const auto answer = HttpClient::perform(
            { .url = m_server.url(path), .method = method, .body = "contents" });
        QTEST(answer.body.left(answer.body.indexOf('\n')), "next");
        QCOMPARE(answer.body.endsWith("contents"), keepsBody);
    }

    void goesThroughTheProxyOfTheDesktop()
    {
        // The thread of the bus may look at it after the end of this case.
        static NetworkSettings settings(m_server.url(""));
        const auto stop = qScopeGuard([] { settings.stop(); });
        const Answer<Outcome<HttpResponse>> answer;
        HttpClient::send({ .url = "http://name:word@example.test/page?secret" },
            [answer](const auto& outcome) { answer.give(outcome); });
        std::optional<Outcome<HttpResponse>> outcome;
        QTRY_VERIFY((outcome = answer.wait(0ms)));
        QCOMPARE(outcome->value().body, "page");
        QCOMPARE(settings.asked, QStringList("http://example.test"));
    }

    void reachesThisMachineWithoutAProxy()
    {
        const auto usual = qgetenv("no_proxy");
        qunsetenv("no_proxy");
        qputenv("http_proxy", "http://127.0.0.1:1");
        const auto answer = Outcome<HttpResponse>::of(
            [&] { return HttpClient::perform({ .url = m_server.url("/page") }); });
        qunsetenv("http_proxy");
        qputenv("no_proxy", usual);
        QVERIFY2(answer, qUtf8Printable(answer.errorText()));
    }

    void failures()
    {
        QCOMPARE(reasonOf({ .url = "" }), HttpError::InvalidAddress);
        QCOMPARE(reasonOf({ .url = "file:///etc/hostname" }), HttpError::InvalidAddress);
        QCOMPARE(reasonOf({ .url = m_server.url("/list\r") }), HttpError::InvalidAddress);
        QCOMPARE(reasonOf({ .url = m_server.url("/to-a-file") }), HttpError::InvalidAddress);
        QCOMPARE(reasonOf({ .url = "http://127.0.0.1:1/" }), HttpError::CannotConnect);
        QCOMPARE(reasonOf({ .url = m_server.url("/broken") }), HttpError::ConnectionLost);
        QCOMPARE(reasonOf({ .url = m_server.url("/half-headers") }), HttpError::ConnectionLost);
        QCOMPARE(reasonOf({ .url = m_server.url("/circle") }), HttpError::TooManyRedirects);
        QCOMPARE(reasonOf({ .url = m_server.url("/no-http") }), HttpError::InvalidResponse);
        QCOMPARE(reasonOf({ .url = m_server.url("/page"), .largestBody = 3 }), HttpError::TooLarge);
        QCOMPARE(reasonOf({ .url = m_server.url("/page"), .method = "GET /x" }),
            HttpError::InvalidHeader);
        HttpRequest request { .url = m_server.url("/page") };
        request.headers.set("X-Name", "a\r\nX-Other: b");
        QCOMPARE(reasonOf(request), HttpError::InvalidHeader);
    }

    void silenceAndCancellingEndARequest()
    {
        // The silent server keeps its thread until it is released.
        QCOMPARE(
            reasonOf({ .url = m_server.url("/silent"), .idleLimit = 1s }), HttpError::TimedOut);
        Answer<Outcome<HttpResponse>> answer;
        const auto request = HttpClient::send({ .url = m_server.url("/silent") },
            [answer](const auto& outcome) { answer.give(outcome); });
        request.dispose();
        const auto outcome = answer.wait(60s);
        QVERIFY(outcome);
        QCOMPARE(errorAs<HttpError>(outcome->error())->reason, HttpError::Cancelled);
        m_release.give(true);
    }

    void downloads_data()
    {
        QTest::addColumn<QString>("path");
        QTest::addColumn<bool>("savesErrorPages");
        QTest::addColumn<QByteArray>("file");

        QTest::newRow("complete") << "/page" << false << QByteArray("page");
        QTest::newRow("compressed without being asked")
            << "/packed" << false << QByteArray("packed");
        QTest::newRow("archive whose server calls it encoded")
            << "/archive.tar.gz" << false << gzipped;
        QTest::newRow("error page") << "/missing" << false << QByteArray("old");
        QTest::newRow("error page wanted") << "/missing" << true << QByteArray("error page");
        QTest::newRow("nothing newer") << "/unchanged" << true << QByteArray("old");
        QTest::newRow("moved without an address") << "/nowhere" << false << QByteArray("old");
        QTest::newRow("broken transfer") << "/broken" << false << QByteArray("old");
    }
    void downloads()
    {
        QFETCH(QString, path);
        QFETCH(bool, savesErrorPages);
        const TestContainer container;
        const auto file = container.path("file");
        Files::replaceContents(file, "old");
        const HttpRequest request {
            .url = m_server.url(path),
            .file = file,
            .savesErrorPages = savesErrorPages,
        };
        qint64 received = 0;
        Outcome<HttpResponse>::of([&] {
            return HttpClient::perform(request, [&](qint64 bytes, qint64) { received = bytes; });
        });
        QTEST(Files::contents(file), "file");
        QCOMPARE(received > 0, path != "/unchanged");
        QCOMPARE(Files::list(container.path()), QStringList("file"));
    }

    void nothingNewerThanAMissingFile()
    {
        const TestContainer container;
        const HttpRequest request { .url = m_server.url("/unchanged"),
            .file = container.path("file"),
            .savesErrorPages = true };
        QVERIFY_THROWS_EXCEPTION(FileError, HttpClient::perform(request));
        QCOMPARE(Files::list(container.path()), QStringList());
    }
};

QTEST_GUILESS_MAIN(HttpClientTest)
#include "HttpClientTest.moc"
