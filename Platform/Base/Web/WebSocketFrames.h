#pragma once

#include <optional>
#include <QByteArray>

/// What web sockets send each other, as RFC 6455 writes it, on the side of the client. Qt's own
/// sockets end the connection when a server cuts a text inside a letter.
class WebSocketFrames {
public:
    enum Kind { Continuation = 0, Text = 1, Binary = 2, Close = 8, Ping = 9, Pong = 10 };
    struct Message {
        Kind kind;
        QByteArray data;
    };

    static QByteArray encoded(const Message& message);

    void add(const QByteArray& received) { m_received += received; }
    /// The next complete one. Throws when the server breaks the rules or sends too much.
    std::optional<Message> next();

private:
    std::optional<Message> nextFrame(bool& isFinal);

    QByteArray m_received;
    std::optional<Message> m_begun;
};
