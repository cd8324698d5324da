#pragma once

#include "Platform/Base/Files/FileDescriptor.h"

#include <atomic>
#include <chrono>
#include <functional>
#include <mutex>
#include <QByteArray>
#include <QString>
#include <thread>

/// A small web server on this machine, with a thread of its own, for tests of real requests.
class HttpServer {
public:
    struct Request {
        QByteArray method;
        /// With the query.
        QByteArray path;
        /// As they were sent, a line each.
        QByteArray headers;
        QByteArray body;
    };
    struct Answer {
        int status = 200;
        QByteArray body {};
        /// Whole lines, such as "Location: /next\r\n".
        QByteArray headers {};
        /// Says so many bytes more than it sends, then breaks off.
        int missingBytes = 0;
        /// Nothing is sent before.
        std::chrono::milliseconds delay { 0 };
        /// The body arrives evenly over this time.
        std::chrono::milliseconds duration { 0 };
        /// The body is all that is sent.
        bool isHttp = true;
    };
    /// Runs for one request after the other; answers are sent side by side.
    using Handler = std::function<Answer(const Request&)>;

    /// Without a port the system chooses one.
    explicit HttpServer(Handler handler, int port = 0);
    ~HttpServer();

    /// The address of a path such as "/file.zip".
    QString url(const QString& path) const;

private:
    void serve();
    void answer(int connection);
    Answer handle(const Request& request);
    void wait(std::chrono::milliseconds time) const;
    /// False when the client has gone or the server ends.
    bool send(int connection, const QByteArray& bytes, std::chrono::milliseconds duration = {});

    const Handler m_handler;
    std::mutex m_handling;
    std::atomic<bool> m_isEnding = false;
    FileDescriptor m_socket;
    int m_port = 0;
    std::thread m_thread;
};
