#pragma once

#include "Platform/Base/Files/FileDescriptor.h"

#include <functional>
#include <mutex>
#include <optional>
#include <QByteArray>
#include <QString>

/// Whole messages over a local stream socket. One thread receives; any thread may send. Failures
/// are thrown as SystemError.
class MessageSocket {
public:
    /// The program at the other end, as the kernel names it.
    struct Peer {
        pid_t process;
        uid_t user;

        bool operator==(const Peer&) const = default;
    };
    /// Asked about the sender of each piece that arrives; throws to refuse it.
    using SenderCheck = std::function<void(const Peer&)>;

    static MessageSocket connectTo(const QString& path);
    explicit MessageSocket(FileDescriptor socket)
        : m_socket(std::move(socket))
    {
    }
    MessageSocket(MessageSocket&& other) noexcept
        : m_socket(std::move(other.m_socket))
    {
    }

    /// Who opened the other end.
    Peer peer() const;
    /// Has the other side sent anything, or left, before it was asked?
    bool hasWaitingBytes() const;

    void send(const QByteArray& message);
    /// Waits for the next message; none when the other side has left.
    std::optional<QByteArray> receive(const SenderCheck& check = {});
    /// Ends the connection at once for both sides; a thread that waits in `receive` returns.
    void shutdown();

private:
    /// The number of bytes read, less than wanted only at the end of the connection.
    qsizetype read(char* bytes, qsizetype count, const SenderCheck& check);

    FileDescriptor m_socket;
    std::mutex m_sending;
};

/// The place where others connect. Any user may; a stale socket file is replaced.
class MessageListener {
public:
    explicit MessageListener(const QString& path);

    MessageSocket accept() const;

private:
    FileDescriptor m_socket;
};
