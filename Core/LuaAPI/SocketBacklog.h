#pragma once

#include <atomic>
#include <QtGlobal>

/// How much of what a connection has received still waits for its plugin, which may be busy for
/// hours. From any thread.
class SocketBacklog {
public:
    /// In characters.
    inline static qint64 largest = 128 << 20;

    /// False when it is too much.
    bool add(qint64 size) { return (m_size += size) <= largest; }
    void remove(qint64 size) { m_size -= size; }

private:
    std::atomic<qint64> m_size = 0;
};
