#pragma once

#include "Platform/Base/Files/FileDescriptor.h"

#include <functional>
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
    };
    /// Runs on the server's thread, for one request after the other.
    using Handler = std::function<Answer(const Request&)>;

    explicit HttpServer(Handler handler);
    ~HttpServer();

    /// The address of a path such as "/file.zip".
    QString url(const QString& path) const;

private:
    void serve();
    void answer(int connection);

    const Handler m_handler;
    FileDescriptor m_socket;
    int m_port = 0;
    std::thread m_thread;
};
