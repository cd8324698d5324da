#pragma once

#include "Platform/Base/Queues/Answer.h"
#include "Platform/Base/Web/HttpClient.h"

class WebSocketConnection;

/// One connection over which both sides send messages. It opens at once; what is sent before that
/// waits. From any thread.
class WebSocket {
public:
    /// Called on a thread of their own, in the order of the events, and never after `close`.
    struct Events {
        std::function<void(const QString& text)> text;
        std::function<void(const QByteArray& bytes)> bytes;
        /// Once: it couldn't be opened, was lost, or the other side has closed it.
        std::function<void(const HttpError& error)> ended;
    };

    /// Throws an HttpError for a header that can't be sent.
    WebSocket(const QString& url, const HttpHeaders& headers, Events events);
    /// Says goodbye if `close` hasn't.
    ~WebSocket();
    WebSocket(const WebSocket&) = delete;
    WebSocket& operator=(const WebSocket&) = delete;

    /// The outcome comes when the message has left the program.
    Answer<Outcome<void>> send(const QString& text);
    Answer<Outcome<void>> send(const QByteArray& bytes);

    struct Goodbye {
        int code = 1000;
        QString reason = {};
    };
    /// Codes that may not be sent become 1000, and a long reason is cut. Answers what is sent.
    Goodbye close(Goodbye goodbye);

    inline static std::chrono::milliseconds handshakeLimit = std::chrono::seconds(60);

private:
    WebSocketConnection* m_connection;
};
