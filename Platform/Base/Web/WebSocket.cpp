#include "Platform/Base/Web/WebSocket.h"

#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/EventLoopQueue.h"
#include "Platform/Base/Web/DesktopProxy.h"

#include <QNetworkProxy>
#include <QNetworkRequest>
#include <QSslSocket>
#include <QThread>
#include <QTimer>
#include <QWebSocket>

namespace {

/// Qt's sockets need a thread with events. One serves all of them for as long as the process lives.
EventLoopQueue& socketQueue()
{
    static auto* queue = [] {
        // Loads the library for encryption here, where the caller waits: the end of the application
        // can't stand it on another thread.
        QSslSocket::supportsSsl();
        auto* thread = new QThread;
        thread->setObjectName("WebSockets");
        thread->start();
        return new EventLoopQueue(thread);
    }();
    return *queue;
}

HttpError::Reason reasonOf(QAbstractSocket::SocketError error, bool wasOpen)
{
    switch (error) {
    case QAbstractSocket::HostNotFoundError: return HttpError::HostNotFound;
    case QAbstractSocket::SslHandshakeFailedError: return HttpError::NotSecure;
    default: return wasOpen ? HttpError::ConnectionLost : HttpError::CannotConnect;
    }
}

QNetworkProxy proxyAt(const QUrl& address)
{
    const auto type = address.scheme().startsWith("socks") ? QNetworkProxy::Socks5Proxy
                                                           : QNetworkProxy::HttpProxy;
    return { type, address.host(), quint16(address.port(80)), address.userName(),
        address.password() };
}

bool maySend(int code)
{
    return (code >= 1000 && code <= 1003) || (code >= 1007 && code <= 1014)
        || (code >= 3000 && code <= 4999);
}

}

/// The socket with all that waits for it. Lives on the sockets' thread and ends itself there.
class WebSocketConnection : public QObject {
public:
    using Message = std::variant<QString, QByteArray>;
    using Sent = Answer<Outcome<void>>;

    WebSocketConnection(QNetworkRequest request, WebSocket::Events events)
        : m_request(std::move(request))
        , m_events(std::move(events))
    {
        moveToThread(socketQueue().thread());
    }

    void open()
    {
        constexpr quint64 largestMessage = 64 << 20;
        m_socket = new QWebSocket(QString(), QWebSocketProtocol::VersionLatest, this);
        m_socket->setMaxAllowedIncomingMessageSize(largestMessage);
        if (const auto proxy = desktopProxy(m_request.url().toString()))
            m_socket->setProxy(proxyAt(QUrl::fromEncoded(*proxy)));
        connect(m_socket, &QWebSocket::connected, this, &WebSocketConnection::sendWaiting);
        connect(m_socket, &QWebSocket::bytesWritten, this, &WebSocketConnection::answerSent);
        connect(m_socket, &QWebSocket::textMessageReceived, this,
            [this](const QString& text) { m_events.text(text); });
        connect(m_socket, &QWebSocket::binaryMessageReceived, this,
            [this](const QByteArray& bytes) { m_events.bytes(bytes); });
        connect(m_socket, qOverload<QAbstractSocket::SocketError>(&QWebSocket::error), this,
            [this](QAbstractSocket::SocketError error) { end(reasonOf(error, m_wasOpen)); });
        // An error that tells more may follow.
        connect(
            m_socket, &QWebSocket::disconnected, this,
            [this] { end(m_wasOpen ? HttpError::ConnectionLost : HttpError::CannotConnect); },
            Qt::QueuedConnection);
        // A server that accepts and stays silent is never given up otherwise.
        QTimer::singleShot(WebSocket::handshakeLimit, this, [this] {
            if (!m_wasOpen)
                end(HttpError::TimedOut);
        });
        m_socket->open(m_request);
    }

    void send(const Message& message, const Sent& sent)
    {
        m_answers.append(sent);
        if (m_hasEnded)
            return failAnswers();
        if (!m_wasOpen) {
            m_waiting.append(message);
            return;
        }
        write(message);
        answerSent();
    }

    /// Nothing is told from now on.
    void finish(const WebSocket::Goodbye& goodbye)
    {
        const bool isOpen = m_wasOpen && !m_hasEnded;
        m_hasEnded = true;
        failAnswers();
        if (!isOpen) {
            m_socket->abort();
            deleteLater();
            return;
        }
        m_socket->close(QWebSocketProtocol::CloseCode(goodbye.code), goodbye.reason);
        connect(m_socket, &QWebSocket::disconnected, this, &QObject::deleteLater);
        // The other side may never read what is sent.
        constexpr auto patience = std::chrono::seconds(5);
        QTimer::singleShot(patience, this, &QObject::deleteLater);
    }

private:
    void write(const Message& message)
    {
        if (const auto* text = std::get_if<QString>(&message))
            m_socket->sendTextMessage(*text);
        else
            m_socket->sendBinaryMessage(std::get<QByteArray>(message));
    }

    void sendWaiting()
    {
        m_wasOpen = true;
        for (const auto& message : std::exchange(m_waiting, {}))
            write(message);
        answerSent();
    }

    void answerSent()
    {
        if (!m_wasOpen || m_socket->bytesToWrite() > 0)
            return;
        for (const auto& answer : std::exchange(m_answers, {}))
            answer.give(Outcome<void>());
    }

    void failAnswers()
    {
        for (const auto& answer : std::exchange(m_answers, {}))
            answer.give(Outcome<void>::failure(HttpError(HttpError::ConnectionLost)));
    }

    void end(HttpError::Reason reason)
    {
        if (std::exchange(m_hasEnded, true))
            return;
        Log::info("[WebSocket] Ended: ", m_socket->errorString());
        failAnswers();
        m_events.ended(HttpError(reason, m_socket->errorString()));
    }

    const QNetworkRequest m_request;
    const WebSocket::Events m_events;
    QWebSocket* m_socket = nullptr;
    bool m_wasOpen = false;
    bool m_hasEnded = false;
    QList<Message> m_waiting;
    QList<Sent> m_answers;
};

WebSocket::WebSocket(const QString& url, const HttpHeaders& headers, Events events)
{
    QNetworkRequest request { QUrl(url) };
    for (const auto& header : headers.all()) {
        header.requireSendable();
        request.setRawHeader(header.name.toUtf8(), header.value.toUtf8());
    }
    m_connection = new WebSocketConnection(request, std::move(events));
    socketQueue().post([connection = m_connection] { connection->open(); });
}

WebSocket::~WebSocket()
{
    if (m_connection)
        close({});
}

Answer<Outcome<void>> WebSocket::send(const QString& text)
{
    const Answer<Outcome<void>> sent;
    socketQueue().post([=, connection = m_connection] { connection->send(text, sent); });
    return sent;
}

Answer<Outcome<void>> WebSocket::send(const QByteArray& bytes)
{
    const Answer<Outcome<void>> sent;
    socketQueue().post([=, connection = m_connection] { connection->send(bytes, sent); });
    return sent;
}

WebSocket::Goodbye WebSocket::close(Goodbye goodbye)
{
    constexpr qsizetype longestReason = 123;
    if (!maySend(goodbye.code))
        goodbye.code = 1000;
    while (goodbye.reason.toUtf8().size() > longestReason)
        goodbye.reason.chop(goodbye.reason.back().isLowSurrogate() ? 2 : 1);
    auto* connection = std::exchange(m_connection, nullptr);
    socketQueue().post([=] { connection->finish(goodbye); });
    return goodbye;
}
