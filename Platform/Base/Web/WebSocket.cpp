/*
 * Connects to a web socket server, exchanges texts and bytes with it, and reports how the
 * connection ended. WebSocket is the caller's handle and only posts jobs to one shared thread,
 * where a WebSocketConnection does the work and owns the Qt socket. There open() comes first: it
 * connects, through a proxy if there is one, and sends the handshake. Messages wait until the
 * server has agreed; afterwards they are written at once, and what arrives is cut into frames and
 * given to the events. The connection outlives its handle until finish() has said goodbye and lets
 * it delete itself.
 */
#include "Platform/Base/Web/WebSocket.h"

#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/EventLoopQueue.h"
#include "Platform/Base/Values/AesCipher.h"
#include "Platform/Base/Values/Digest.h"
#include "Platform/Base/Values/Utf8.h"
#include "Platform/Base/Web/DesktopProxy.h"
#include "Platform/Base/Web/WebSocketFrames.h"

#include <algorithm>
#include <netinet/tcp.h>
#include <QNetworkProxy>
#include <QSslSocket>
#include <QtEndian>
#include <QThread>
#include <QTimer>
#include <sys/socket.h>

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
    // The same error means different things before and after the handshake.
    default: return wasOpen ? HttpError::ConnectionLost : HttpError::CannotConnect;
    }
}

std::optional<QByteArray> proxyFor(const QUrl& url)
{
    // A server on this machine is reached directly. Otherwise the environment's proxy goes before
    // the desktop's.
    if (isOnThisMachine(url))
        return std::nullopt;
    const auto proxy = environmentProxy(url);
    return proxy ? proxy : desktopProxy(url.toString());
}

QNetworkProxy proxyAt(const QUrl& address)
{
    const auto type = address.scheme().startsWith("socks") ? QNetworkProxy::Socks5Proxy
                                                           : QNetworkProxy::HttpProxy;
    return { type, address.host(), quint16(address.port(80)), address.userName(),
        address.password() };
}

/// Lets the system look whether the other side is still there. Without that nobody who only listens
/// hears of a network that has gone, as after a laptop's sleep.
void noticeLoss(const QAbstractSocket& socket)
{
    // Works on the descriptor of the connected socket. After 60 seconds of silence the system asks
    // the other side every 10 seconds.
    const auto set = [&](int level, int option, int value) {
        setsockopt(int(socket.socketDescriptor()), level, option, &value, sizeof value);
    };
    set(SOL_SOCKET, SO_KEEPALIVE, 1);
    set(SOL_TCP, TCP_KEEPIDLE, 60);
    set(SOL_TCP, TCP_KEEPINTVL, 10);
    // In milliseconds, also for what was sent and never arrives.
    set(SOL_TCP, TCP_USER_TIMEOUT, 120'000);
}

/// The question that makes a web socket of the connection.
QByteArray handshake(const QUrl& url, const HttpHeaders& ownHeaders, const QByteArray& key)
{
    auto target = url.path(QUrl::FullyEncoded).toLatin1();
    if (target.isEmpty())
        target = "/";
    if (url.hasQuery())
        target += '?' + url.query(QUrl::FullyEncoded).toLatin1();

    HttpHeaders headers;
    headers.set("Host", url.adjusted(QUrl::RemoveUserInfo).authority(QUrl::FullyEncoded));
    if (!url.userInfo().isEmpty()) {
        const auto login
            = url.userName(QUrl::FullyDecoded) + ':' + url.password(QUrl::FullyDecoded);
        headers.set("Authorization", "Basic " + QString::fromLatin1(login.toUtf8().toBase64()));
    }
    // set() replaces, so the order decides: the caller may override Host and Authorization, but
    // not the four headers below, without which there is no handshake.
    for (const auto& header : ownHeaders.all())
        headers.set(header.name, header.value);
    headers.set("Connection", "Upgrade");
    headers.set("Upgrade", "websocket");
    headers.set("Sec-WebSocket-Version", "13");
    headers.set("Sec-WebSocket-Key", QString::fromLatin1(key));

    QByteArray request = "GET " + target + " HTTP/1.1\r\n";
    for (const auto& header : headers.all())
        request += header.name.toUtf8() + ": " + header.value.toUtf8() + "\r\n";
    return request + "\r\n";
}

/// The server has understood the question with this key.
bool agrees(const QByteArray& answer, const QByteArray& key)
{
    // The protocol's fixed text is appended to the key that was sent. Only a server that speaks
    // web sockets, and has read this very key, returns the matching digest.
    const auto expected
        = Digest::of(key + "258EAFA5-E914-47DA-95CA-C5AB0DC85B11", Digest::Algorithm::SHA1)
              .toBase64();
    const auto lines = answer.split('\n');
    return lines.first().startsWith("HTTP/1.1 101")
        && std::ranges::any_of(lines, [&](const QByteArray& line) {
               const auto colon = line.indexOf(':');
               // Names of headers have no fixed case. Trimming also removes the "\r" that
               // splitting at "\n" leaves.
               return line.left(colon).trimmed().toLower() == "sec-websocket-accept"
                   && line.mid(colon + 1).trimmed() == expected;
           });
}

/// Why there is no web socket: whoever has a wrong address or password finds the status in it.
HttpError refusal(const QByteArray& answer)
{
    const auto status = answer.left(answer.indexOf('\n')).trimmed();
    // "HTTP/1.1 401 Unauthorized" is passed on as the detail. A 101 that gets here lacks the right
    // digest, so its status would explain nothing.
    return status.startsWith("HTTP/") && !status.startsWith("HTTP/1.1 101")
        ? HttpError(HttpError::Other, QString::fromUtf8(status))
        : HttpError(HttpError::InvalidResponse);
}

/// What the server has said with its end.
QString farewell(const QByteArray& data)
{
    constexpr int codeMissing = 1005;
    // The bytes 03 E8 and "bye" give "1000 bye". Without two bytes for a code it is 1005, which
    // the protocol reserves for this case.
    const bool hasCode = data.size() >= qsizetype(sizeof(quint16));
    const int code = hasCode ? qFromBigEndian<quint16>(data.constData()) : codeMissing;
    const auto reason = QString::fromUtf8(data.mid(sizeof(quint16)));
    return localized("服务器关闭了连接：%@", (QString::number(code) + ' ' + reason).trimmed());
}

bool maySend(int code)
{
    // The gaps hold codes that must not be sent, such as 1005 and 1006, which only describe an end
    // locally. close() puts 1000 in their place.
    return (code >= 1000 && code <= 1003) || (code >= 1007 && code <= 1014)
        || (code >= 3000 && code <= 4999);
}

}

/// The socket with all that waits for it. Lives on the sockets' thread and ends itself there.
class WebSocketConnection : public QObject {
public:
    using Message = std::variant<QString, QByteArray>;
    using Sent = Answer<Outcome<void>>;

    WebSocketConnection(QUrl url, HttpHeaders headers, WebSocket::Events events)
        : m_url(std::move(url))
        , m_headers(std::move(headers))
        , m_events(std::move(events))
    {
        // Events, timers and the deletion then run on the sockets' thread, although the caller's
        // thread creates the object.
        moveToThread(socketQueue().thread());
    }

    void open()
    {
        // Created here and not in the constructor, because a socket belongs to the thread that
        // makes it, and a child must share its parent's.
        m_socket = new QSslSocket(this);
        if (const auto proxy = proxyFor(m_url))
            m_socket->setProxy(proxyAt(QUrl::fromEncoded(*proxy)));
        const bool isSecure = m_url.scheme() == "wss";
        connect(m_socket, &QSslSocket::connected, this, [this] { noticeLoss(*m_socket); });
        // With wss the handshake has to wait for the encryption; a plain connection is ready once
        // connected.
        connect(m_socket, isSecure ? &QSslSocket::encrypted : &QSslSocket::connected, this,
            [this] { m_socket->write(handshake(m_url, m_headers, m_key)); });
        connect(m_socket, &QSslSocket::readyRead, this, &WebSocketConnection::read);
        connect(m_socket, &QSslSocket::bytesWritten, this, &WebSocketConnection::answerSent);
        connect(m_socket, &QSslSocket::errorOccurred, this,
            [this](QAbstractSocket::SocketError error) { end(reasonOf(error, m_wasOpen)); });
        // An error that tells more may follow.
        connect(
            m_socket, &QSslSocket::disconnected, this,
            [this] { end(m_wasOpen ? HttpError::ConnectionLost : HttpError::CannotConnect); },
            Qt::QueuedConnection);
        // A server that accepts and stays silent is never given up otherwise.
        QTimer::singleShot(WebSocket::handshakeLimit, this, [this] {
            if (!m_wasOpen)
                end(HttpError::TimedOut);
        });
        if (!isSecure && m_url.scheme() != "ws")
            return end(HttpError::InvalidAddress);
        // Encoded, a name with other letters gets the form that name servers know:
        // "bücher.example" becomes "xn--bcher-kva.example".
        const auto host = m_url.host(QUrl::FullyEncoded);
        if (isSecure)
            m_socket->connectToHostEncrypted(host, quint16(m_url.port(443)));
        else
            m_socket->connectToHost(host, quint16(m_url.port(80)));
    }

    void send(const Message& message, const Sent& sent)
    {
        // Appended before the checks, so that each way out finds it: a failure at once, the end of
        // the handshake, or the emptied buffer.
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
        // Must be read before the next line changes m_hasEnded.
        const bool isOpen = m_wasOpen && !m_hasEnded;
        m_hasEnded = true;
        failAnswers();
        // Without an open connection there is nobody to say goodbye to, and waiting messages are
        // dropped.
        if (!isOpen) {
            m_socket->abort();
            deleteLater();
            return;
        }
        // After leave() a goodbye has already gone out, and a second one isn't allowed.
        if (!m_isLeft)
            sayGoodbye(goodbye);
        // The server's own goodbye leads through take() to leave(), which disconnects, and that
        // deletes this object.
        connect(m_socket, &QSslSocket::disconnected, this, &QObject::deleteLater);
        // The other side may never read what is sent.
        constexpr auto patience = std::chrono::seconds(5);
        QTimer::singleShot(patience, this, &QObject::deleteLater);
    }

private:
    void read()
    {
        m_received += m_socket->readAll();
        // Until the handshake is done, the bytes gather in m_received. Afterwards it only passes
        // them on to m_frames.
        if (!m_wasOpen && !isAnswered())
            return;
        m_frames.add(std::exchange(m_received, {}));
        try {
            // One arrival may hold several frames or only a part of one. An incomplete one stays
            // in m_frames until more comes; after a goodbye nothing more is taken.
            while (!m_isLeft) {
                const auto message = m_frames.next();
                if (!message)
                    return;
                take(*message);
            }
        } catch (const std::exception& error) {
            Log::info("[WebSocket] ", error);
            constexpr int protocolError = 1002;
            // Bad frames and a text that isn't UTF-8 both end here, since nothing after them could
            // be relied on.
            leave({ protocolError });
        }
    }

    /// The answer to the handshake has come, and the server agrees.
    bool isAnswered()
    {
        constexpr qsizetype longestAnswer = 1 << 16;
        const QByteArray ending = "\r\n\r\n";
        const auto length = m_received.indexOf(ending);
        // An answer may come in pieces, so this waits for the empty line, but gives up at 65536
        // bytes without one.
        if (length < 0 && m_received.size() < longestAnswer)
            return false;
        if (length < 0 || !agrees(m_received.left(length), m_key)) {
            // Ends before aborting, so that the refusal is the reported reason and not the lost
            // connection.
            end(refusal(m_received));
            m_socket->abort();
            return false;
        }
        // The server may send its first frames right behind the answer. With the empty line found
        // at 150, 154 bytes go and the rest is left for read().
        m_received.remove(0, length + ending.size());
        sendWaiting();
        return true;
    }

    void take(const WebSocketFrames::Message& message)
    {
        if (message.kind == WebSocketFrames::Close) {
            // Kept before leaving, because the disconnection that follows calls end(), which
            // prefers this text to the general reason.
            m_farewell = farewell(message.data);
            return leave({});
        }
        // A ping is answered with its own data, even after finish(), while the server's goodbye is
        // still awaited.
        if (message.kind == WebSocketFrames::Ping)
            m_socket->write(WebSocketFrames::encoded({ WebSocketFrames::Pong, message.data }));
        if (m_hasEnded)
            return;
        if (message.kind == WebSocketFrames::Binary)
            m_events.bytes(message.data);
        if (message.kind != WebSocketFrames::Text)
            return;
        const auto text = textIfUtf8(message.data);
        if (!text)
            throw AppError("WebSocket", 1, "A text isn't UTF-8");
        m_events.text(*text);
    }

    void sayGoodbye(const WebSocket::Goodbye& goodbye)
    {
        // A goodbye starts with its code in two bytes, the higher one first: 1000 is 03 E8.
        QByteArray data(sizeof(quint16), 0);
        qToBigEndian(quint16(goodbye.code), data.data());
        m_socket->write(
            WebSocketFrames::encoded({ WebSocketFrames::Close, data + goodbye.reason.toUtf8() }));
    }

    /// The other side has closed, or can't be understood.
    void leave(const WebSocket::Goodbye& goodbye)
    {
        m_isLeft = true;
        // After finish() the goodbye has been sent already, and this is the server's reply to it.
        if (!m_hasEnded)
            sayGoodbye(goodbye);
        m_socket->disconnectFromHost();
    }

    void write(const Message& message)
    {
        const auto* text = std::get_if<QString>(&message);
        m_socket->write(WebSocketFrames::encoded(text
                ? WebSocketFrames::Message { WebSocketFrames::Text, text->toUtf8() }
                : WebSocketFrames::Message {
                    WebSocketFrames::Binary, std::get<QByteArray>(message) }));
    }

    void sendWaiting()
    {
        // Set first, because answerSent() does nothing before the connection is open.
        m_wasOpen = true;
        for (const auto& message : std::exchange(m_waiting, {}))
            write(message);
        answerSent();
    }

    void answerSent()
    {
        // Success means that the socket's buffer is empty, not that the server has received
        // anything. Messages sent in quick succession are therefore answered together.
        if (!m_wasOpen || m_socket->bytesToWrite() > 0)
            return;
        // The list is emptied before the answers are given, so none is given twice.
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
        end(m_farewell ? HttpError(HttpError::Other, *m_farewell)
                       : HttpError(reason, m_socket->errorString()));
    }

    void end(const HttpError& error)
    {
        // An error, a disconnection and the time limit may all follow one another; only the first
        // is told. After finish() none is.
        if (std::exchange(m_hasEnded, true))
            return;
        Log::info("[WebSocket] Ended: ", m_socket->errorString());
        failAnswers();
        m_events.ended(error);
    }

    const QUrl m_url;
    const HttpHeaders m_headers;
    const WebSocket::Events m_events;
    // 16 random bytes, new for each connection, as 24 characters of Base64.
    const QByteArray m_key = AesCipher::randomBytes(16).toBase64();
    QSslSocket* m_socket = nullptr;
    QByteArray m_received;
    WebSocketFrames m_frames;
    std::optional<QString> m_farewell;
    // Stays true after the end; together with m_hasEnded it tells whether the connection is open
    // now.
    bool m_wasOpen = false;
    // A goodbye came from the server or its frames were unreadable, so nothing more is read.
    bool m_isLeft = false;
    // The end was told, or the caller has closed. No event follows.
    bool m_hasEnded = false;
    QList<Message> m_waiting;
    QList<Sent> m_answers;
};

WebSocket::WebSocket(const QString& url, const HttpHeaders& headers, Events events)
{
    // Throws before there is a connection, so nothing is left behind.
    for (const auto& header : headers.all())
        header.requireSendable();
    m_connection = new WebSocketConnection(QUrl(url), headers, std::move(events));
    socketQueue().post([connection = m_connection] { connection->open(); });
}

WebSocket::~WebSocket()
{
    // After an explicit close() the pointer is null and nothing is left to do.
    if (m_connection)
        close({});
}

Answer<Outcome<void>> WebSocket::send(const QString& text)
{
    const Answer<Outcome<void>> sent;
    // The job holds the connection's pointer and not this object, which may be gone when it runs.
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
    // A closing frame holds at most 125 bytes, two of them for the code. 42 Chinese characters
    // take 126 bytes and lose one, which leaves 123. Both halves of a surrogate pair go together,
    // as one alone can't be encoded.
    while (goodbye.reason.toUtf8().size() > longestReason)
        goodbye.reason.chop(goodbye.reason.back().isLowSurrogate() ? 2 : 1);
    // Gives up the pointer, because finish() makes the connection delete itself. The goodbye is
    // returned as it was adjusted.
    auto* connection = std::exchange(m_connection, nullptr);
    socketQueue().post([=] { connection->finish(goodbye); });
    return goodbye;
}
