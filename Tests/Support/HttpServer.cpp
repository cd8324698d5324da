#include "Tests/Support/HttpServer.h"

#include <array>
#include <netinet/in.h>
#include <QList>
#include <stdexcept>
#include <sys/socket.h>

HttpServer::HttpServer(Handler handler)
    : m_handler(std::move(handler))
    , m_socket(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0))
{
    sockaddr_in address {};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t length = sizeof address;
    auto* const generic = reinterpret_cast<sockaddr*>(&address);
    if (bind(m_socket.number(), generic, length) != 0 || listen(m_socket.number(), 16) != 0
        || getsockname(m_socket.number(), generic, &length) != 0)
        throw std::runtime_error("The test's web server can't listen");
    m_port = ntohs(address.sin_port);
    m_thread = std::thread([this] { serve(); });
}

HttpServer::~HttpServer()
{
    shutdown(m_socket.number(), SHUT_RDWR);
    m_thread.join();
}

QString HttpServer::url(const QString& path) const
{
    return QStringLiteral("http://127.0.0.1:%1%2").arg(m_port).arg(path);
}

void HttpServer::serve()
{
    while (true) {
        const FileDescriptor connection(accept4(m_socket.number(), nullptr, nullptr, SOCK_CLOEXEC));
        if (!connection)
            return;
        answer(connection.number());
    }
}

void HttpServer::answer(int connection)
{
    QByteArray received;
    qsizetype headerEnd = -1;
    qsizetype length = 0;
    while (headerEnd < 0 || received.size() < headerEnd + length) {
        std::array<char, 65536> buffer;
        const auto count = recv(connection, buffer.data(), buffer.size(), 0);
        if (count <= 0)
            return;
        received.append(buffer.data(), count);
        const auto end = received.indexOf("\r\n\r\n");
        if (headerEnd < 0 && end >= 0) {
            headerEnd = end + 4;
            const auto lower = received.left(headerEnd).toLower();
            const auto position = lower.indexOf("\r\ncontent-length:");
            if (position >= 0)
                length
                    = lower.mid(position + 17, lower.indexOf("\r\n", position + 2) - position - 17)
                          .trimmed()
                          .toLongLong();
        }
    }
    const auto line = received.left(received.indexOf("\r\n")).split(' ');
    const auto answer = m_handler(
        { line.value(0), line.value(1), received.left(headerEnd), received.mid(headerEnd) });
    const auto bytes = "HTTP/1.1 " + QByteArray::number(answer.status) + " Test\r\nContent-Length: "
        + QByteArray::number(answer.body.size() + answer.missingBytes) + "\r\nConnection: close\r\n"
        + answer.headers + "\r\n" + (line.value(0) == "HEAD" ? QByteArray() : answer.body);
    for (qsizetype sent = 0; sent < bytes.size();) {
        const auto count
            = send(connection, bytes.constData() + sent, bytes.size() - sent, MSG_NOSIGNAL);
        if (count <= 0)
            return;
        sent += count;
    }
}
