#include "Core/LuaAPI/SocketBacklog.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Values/Digest.h"
#include "Platform/Base/Web/WebSocket.h"
#include "Tests/Support/HttpServer.h"
#include "Tests/Support/LogRecorder.h"
#include "Tests/Support/LuaCases.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/PermissionAnswers.h"
#include "Tests/Support/PluginSandbox.h"
#include "Tests/Support/ScriptedHelper.h"
#include "Tests/Support/TestContainer.h"

#include <QRegularExpression>
#include <QTcpServer>
#include <QTcpSocket>
#include <QTest>
#include <QWebSocket>
#include <QWebSocketServer>

/// What plugins do with commands, the web, timers, codes and databases. Most cases stand in
/// CommandModules.lua.
class CommandModulesTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void init()
    {
        m_container = std::make_unique<TestContainer>();
        m_sandbox = std::make_unique<PluginSandbox>();
        m_sandbox->run("folder = '" + m_container->path() + "/'");
    }
    void cleanup()
    {
        m_sandbox.reset();
        m_container.reset();
    }

    void results_data() { addLuaCases("Core/LuaAPI/CommandModules.lua"); }

    void results()
    {
        QFETCH(QString, code);
        QTEST(m_sandbox->result(code), "result");
    }

    void commandsRunAsRootWhenTheActionDoes()
    {
        const ScriptedHelper helper(ScriptedHelper::Behaviour::NoConnection);
        m_sandbox->onQueue([&] { m_sandbox->api().setPrivilege("root"); });
        QCOMPARE(m_sandbox->result("return select(2, app.shell.execute('id')).message"),
            "\"XPC connection failed\"");
    }

    void aLongCommandIsEnded()
    {
        const auto usual
            = std::exchange(OperationTimeout::shellCommand, std::chrono::milliseconds(100));
        const auto result = m_sandbox->result(
            "local r = app.shell.execute('sleep 60 | cat') return { r.code, r.stderr }");
        OperationTimeout::shellCommand = usual;
        QCOMPARE(result, "[-1,\"Process timed out after 0.1s\"]");
    }

    void webRequests_data() { addLuaCases("Core/LuaAPI/WebRequests.lua"); }

    void webRequests()
    {
        const HttpServer server([](const HttpServer::Request& request) -> HttpServer::Answer {
            if (request.path == "/moved")
                return { .status = 302, .headers = "Location: /echo\r\n" };
            const auto header = [&](const QByteArray& name) {
                for (const auto& line : request.headers.split('\n')) {
                    if (line.toLower().startsWith(name + ':'))
                        return line.mid(name.size() + 1).trimmed();
                }
                return QByteArray();
            };
            const auto type = header("content-type");
            return { .status = request.path == "/none" ? 404 : 200,
                .body = request.method + " type: " + (type.isEmpty() ? "" : type + ' ')
                    + "x-test: " + header("x-test") + ' ' + request.body,
                .missingBytes = request.path == "/broken" ? 10 : 0 };
        });
        m_sandbox->run("url = '" + server.url("/") + "'");
        QFETCH(QString, code);
        QTEST(m_sandbox->result(code), "result");
    }

    void socketsTalkBothWays()
    {
        QWebSocketServer server("test", QWebSocketServer::NonSecureMode);
        QVERIFY(server.listen(QHostAddress::LocalHost));
        connect(&server, &QWebSocketServer::newConnection, this, [&] {
            auto* socket = server.nextPendingConnection();
            connect(
                socket, &QWebSocket::textMessageReceived, socket, [socket](const QString& text) {
                    socket->sendTextMessage(text + '!');
                    if (text == "bye")
                        socket->close(QWebSocketProtocol::CloseCodeGoingAway, "Maintenance");
                });
            connect(
                socket, &QWebSocket::binaryMessageReceived, socket, &QWebSocket::sendBinaryMessage);
        });
        m_sandbox->run(R"lua(
            heard = {}
            local function remember(kind)
                return function(_, ...) heard[#heard + 1] = { kind, ... } end
            end
            function connect(url)
                return app.websocket.connect(url, { onMessage = remember("message"), onClose = remember("close"),
                    onError = remember("error") })
            end
        )lua");
        m_sandbox->run("first = connect('" + server.serverUrl().toString()
            + "')\n"
              "first:send('one') first:send('AP8=', { type = 'binary' })");
        const auto heard = [&] { return m_sandbox->result("return heard"); };
        QTRY_COMPARE(
            heard(), "[[\"message\",\"one!\",\"text\"],[\"message\",\"AP8=\",\"binary\"]]");
        QVERIFY(isLookedAfter(server.serverPort()));
        m_sandbox->run("first:close { code = 1005, reason = 'done' }");
        QTRY_VERIFY(heard().endsWith("[\"close\",1000,\"done\"]]"));
        QCOMPARE(m_sandbox->result("return (select(2, first:send('x')).message:gsub(': .*', ''))"),
            "\"Connection not found\"");

        // The last words of the other side come before its end.
        m_sandbox->run("heard = {} second = connect('" + server.serverUrl().toString()
            + "') second:send('bye')");
        QTRY_VERIFY(heard().startsWith("[[\"message\",\"bye!\",\"text\"],[\"error\","));
        QVERIFY(heard().endsWith("1001 Maintenance\"]]"));
        QCOMPARE(m_sandbox->result("return { #app.websocket.list(), second:state() == nil }"),
            "[0,true]");

        // A plugin that is busy gets no more than it can hold.
        const auto usual = std::exchange(SocketBacklog::largest, 1000);
        m_sandbox->run("heard = {} third = connect('" + server.serverUrl().toString()
            + "') third:send(('x'):rep(1000)) third:send('y')");
        QTRY_VERIFY(heard().startsWith("[[\"error\","));
        SocketBacklog::largest = usual;

        // Who is refused learns why.
        const HttpServer members([](const auto&) { return HttpServer::Answer { .status = 401 }; });
        m_sandbox->run("heard = {} connect('" + members.url("/").replace("http", "ws") + "')");
        QTRY_VERIFY(heard().startsWith("[[\"error\",\"HTTP\\/1.1 401"));
    }

    void aTextMayBeCutInsideALetter()
    {
        QTcpServer server;
        QVERIFY(server.listen(QHostAddress::LocalHost));
        connect(&server, &QTcpServer::newConnection, this, [&] {
            auto* socket = server.nextPendingConnection();
            connect(socket, &QTcpSocket::readyRead, socket, [socket] {
                static const QRegularExpression keyLine("Sec-WebSocket-Key: (\\S+)");
                const auto key = keyLine.match(QString::fromLatin1(socket->readAll())).captured(1);
                if (key.isEmpty())
                    return;
                const auto accept
                    = Digest::of(key.toLatin1() + "258EAFA5-E914-47DA-95CA-C5AB0DC85B11",
                        Digest::Algorithm::SHA1);
                socket->write(
                    "HTTP/1.1 101 Switching Protocols\r\nsec-websocket-accept: " + accept.toBase64()
                    + "\r\n\r\n"
                    // The letter's first byte, a ping, and the rest.
                    + QByteArray::fromHex("0101e4"
                                          "8900"
                                          "8002b8ad"));
            });
        });
        m_sandbox->run(
            "app.websocket.connect('ws://127.0.0.1:" + QString::number(server.serverPort())
            + "', { onMessage = function(_, text) cut = text end })");
        QTRY_COMPARE(m_sandbox->result("return cut"), "\"中\"");
    }

    void socketsGoThroughTheProxyOfTheEnvironment()
    {
        QTcpServer proxy;
        QVERIFY(proxy.listen(QHostAddress::LocalHost));
        qputenv("https_proxy", "127.0.0.1:" + QByteArray::number(proxy.serverPort()));
        qputenv("no_proxy", "other.test, .near.test,192.0.2.0/24");
        m_sandbox->run("app.websocket.connect('wss://a.near.test/') "
                       "app.websocket.connect('wss://192.0.2.5/') "
                       "app.websocket.connect('wss://example.test/')");
        QTRY_VERIFY(proxy.hasPendingConnections());
        auto* connection = proxy.nextPendingConnection();
        QTRY_VERIFY(connection->bytesAvailable() > 0);
        qunsetenv("https_proxy");
        qunsetenv("no_proxy");
        QVERIFY(connection->peek(100).startsWith("CONNECT example.test:443 "));
    }

    void aSilentServerIsGivenUp()
    {
        QTcpServer silent;
        QVERIFY(silent.listen(QHostAddress::LocalHost));
        const auto usual = std::exchange(WebSocket::handshakeLimit, std::chrono::milliseconds(200));
        m_sandbox->run(
            "app.websocket.connect('ws://127.0.0.1:" + QString::number(silent.serverPort())
            + "', { onError = function() failed = true end })");
        QTRY_COMPARE(m_sandbox->result("return failed"), "true");
        WebSocket::handshakeLimit = usual;

        const LogRecorder log;
        const auto address = "http://127.0.0.1:" + QString::number(silent.serverPort()) + "/a";
        QCOMPARE(m_sandbox->result("return select(2, app.http.request { url = '" + address
                     + "?key=1', timeout = 0.2 }).message"),
            "\"Request timed out\"");
        QVERIFY(log.contains("Operation timed out after 0s: http.request(GET " + address + ")"));
    }

    void timersCallUntilTheyAreStopped()
    {
        m_sandbox->run(R"lua(
            calls, once = 0, 0
            local timer
            timer = app.timer.start(0.1, function()
                calls = calls + 1
                if calls == 3 then timer:stop() end
                error("a failing call ends nothing")
            end)
            app.timer.after(0.01, function() once = once + 1 end)
            -- Its time comes while the queue is busy.
            stopped = app.timer.after(0.01, function() wrong = true end)
            local start = os.clock()
            while os.clock() < start + 0.05 do end
            stopped:stop()
        )lua");
        QTRY_COMPARE(m_sandbox->result("return { calls, once, #app.timer.list() }"), "[3,1,0]");
        QCOMPARE(m_sandbox->result("return wrong == nil"), "true");
    }

private:
    /// The system will ask the other side of this connection whether it is still there.
    static bool isLookedAfter(quint16 serverPort)
    {
        const auto port = QString::number(serverPort, 16).toUpper().rightJustified(4, '0');
        const QRegularExpression connectionWithTimer(":" + port + " 01 \\S+ 02:");
        return connectionWithTimer.match(QString::fromLatin1(Files::contents("/proc/net/tcp")))
            .hasMatch();
    }

    const PermissionAnswers m_permissions { true };
    std::unique_ptr<TestContainer> m_container;
    std::unique_ptr<PluginSandbox> m_sandbox;
};

QTEST_MAIN(CommandModulesTest)
#include "CommandModulesTest.moc"
