#include "Platform/Base/Files/Files.h"
#include "Tests/Support/HttpServer.h"
#include "Tests/Support/PluginSandbox.h"
#include "Tests/Support/TestContainer.h"

#include <QTest>

/// The web requests of coroutines, against a real server.
class CoroutineRequestsTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void requests_data()
    {
        QTest::addColumn<QString>("request");
        // Of the coroutine's results `a` and `b`.
        QTest::addColumn<QString>("answer");
        QTest::addColumn<QString>("expected");

        QTest::newRow("any status is an answer") << "'http.get', url = at('/missing')"
                                                 << "{a.status, a.body}"
                                                 << R"([404,"not found"])";
        QTest::newRow("followed redirect") << "'http.request', url = at('/old')"
                                           << "{a.status, a.body}"
                                           << R"([200,"GET new"])";
        QTest::newRow("refused redirect") << "'http.request', url = at('/old'), followRedirects = 0"
                                          << "{a.status, a.headers.Location}"
                                          << R"([302,"\/new"])";
        QTest::newRow("table as JSON")
            << "'http.post', url = at('/echo'), data = {x = {1, true}}, "
               "headers = {['X-One'] = 'two'}"
            << "{(a.body:gsub('\"', '')), a.headers['Seen-Type'], a.headers['Seen-One']}"
            << R"(["POST {x:[1,true]}","application\/json","two"])";
        QTest::newRow("text and the caller's type")
            << "'http.request', url = at('/echo'), method = 'put', body = 'a=b', headers = "
               "{['content-type'] = 'text/x'}"
            << "{a.body, a.headers['Seen-Type']}"
            << R"(["PUT a=b","text\/x"])";
        QTest::newRow("body that JSON can't hold")
            << "'http.post', url = at('/echo'), data = {x = 0/0}"
            << "{a == nil, type(b)}"
            << R"([true,"string"])";
        QTest::newRow("header with a line break")
            << "'http.get', url = at('/new'), headers = {A = 'b\\r\\nC: d'}"
            << "{a == nil, type(b)}"
            << R"([true,"string"])";
        QTest::newRow("other schemes") << "'http.get', url = 'file:///etc/passwd'"
                                       << "{a == nil, b}"
                                       << R"([true,"Invalid URL"])";
        QTest::newRow("no answer in time") << "'http.request', url = at('/late'), timeout = 0.5"
                                           << "{a == nil, b}"
                                           << R"([true,"请求超时。"])";

        QTest::newRow("download replaces a file")
            << "'http.download', url = at('/missing'), savePath = folder .. '/old'"
            << "{a, io.open(folder .. '/old'):read('*a')}"
            << R"([true,"not found"])";
        QTest::newRow("download leaves a folder alone")
            << "'http.download', url = at('/new'), savePath = folder .. '/full'"
            << "{a, type(b), io.open(folder .. '/full/kept'):read('*a')}"
            << R"([false,"string","kept"])";
        QTest::newRow("download into a missing folder")
            << "'http.download', url = at('/new'), savePath = folder .. '/none/file'"
            << "{a, type(b)}"
            << R"([false,"string"])";

        QTest::newRow("upload")
            << "'http.upload', url = at('/form'), opts = {file = folder .. '/old', fileName = "
               "'a\"b', fields = {one = '1'}}"
            << "(a.body:gsub('\"', ''))"
            << R"("name=one 1 name=file; filename=a%22b Content-Type: application\/octet-stream old")";
        QTest::newRow("upload of a missing file")
            << "'http.upload', url = at('/form'), opts = {file = folder .. '/none'}"
            << "{a == nil, (b.message:gsub('/.*/', ''))}"
            << R"([true,"Cannot read file: none: 「none」不存在。"])";
    }

    void requests()
    {
        QFETCH(QString, request);
        QFETCH(QString, answer);
        QFETCH(QString, expected);
        const TestContainer container;
        Files::makeFolder(container.path("files/full"));
        Files::replaceContents(container.path("files/old"), "old");
        Files::replaceContents(container.path("files/full/kept"), "kept");

        PluginSandbox sandbox;
        sandbox.run("folder = '" + container.path("files") + "' function at(path) return '"
            + m_server.url("") + "' .. path end");
        sandbox.run("app.thread.create(function() a, b = __app_thread.yield_async({__async_op = "
            + request + "}) end)");
        sandbox.waitForCoroutines();
        QCOMPARE(sandbox.result("return " + answer), expected);
    }

private:
    static HttpServer::Answer answer(const HttpServer::Request& request)
    {
        const auto header = [&](const QByteArray& name) {
            for (const auto& line : request.headers.split('\n')) {
                if (line.toLower().startsWith(name.toLower() + ':'))
                    return line.mid(name.size() + 1).trimmed();
            }
            return QByteArray();
        };
        if (request.path == "/old")
            return { .status = 302, .headers = "Location: /new\r\n" };
        if (request.path == "/new")
            return { .body = request.method + " new" };
        if (request.path == "/echo")
            return { .body = request.method + ' ' + request.body,
                .headers = "Seen-Type: " + header("Content-Type")
                    + "\r\nSeen-One: " + header("X-One") + "\r\n" };
        if (request.path == "/late") {
            std::this_thread::sleep_for(std::chrono::seconds(3));
            return { .body = "late" };
        }
        if (request.path == "/form") {
            auto body = request.body;
            body.replace("--" + header("Content-Type").split('=').last(), "");
            body.replace("Content-Disposition: form-data; ", "");
            return { .body = body.simplified().chopped(3) };
        }
        return { .status = 404, .body = "not found" };
    }

    HttpServer m_server { answer };
};

QTEST_MAIN(CoroutineRequestsTest)
#include "CoroutineRequestsTest.moc"
