/*
 * Listens on the loopback address and answers each connection with what the handler returns for
 * its one request. One thread accepts connections and starts a task for each, which reads the
 * request, calls the handler under a lock, and sends the answer outside it. So a slow answer
 * doesn't hold up the others. The flag m_isEnding, which the destructor sets, cuts short the
 * delays and the sending.
 */
#include "Tests/Support/HttpServer.h"

#include "Platform/Base/Queues/WaitUntil.h"

#include <array>
#include <future>
#include <netinet/in.h>
#include <QList>
#include <stdexcept>
#include <sys/socket.h>

using namespace std::chrono_literals;

HttpServer::HttpServer(Handler handler, int port)
    : m_handler(std::move(handler))
    , m_socket(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0))
{
    // Else a port stays closed for a minute after its last server.
    const int reuses = 1;
    setsockopt(m_socket.number(), SOL_SOCKET, SO_REUSEADDR, &reuses, sizeof reuses);
    sockaddr_in address {};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    address.sin_port = htons(uint16_t(port));
    socklen_t length = sizeof address;
    auto* const generic = reinterpret_cast<sockaddr*>(&address);
    // For port 0 the system picks a free one at bind(), and getsockname() tells which.
    if (bind(m_socket.number(), generic, length) != 0 || listen(m_socket.number(), 16) != 0
        || getsockname(m_socket.number(), generic, &length) != 0)
        throw std::runtime_error("The test's web server can't listen");
    m_port = ntohs(address.sin_port);
    // Last, because the thread uses the handler and the listening socket at once.
    m_thread = std::thread([this] { serve(); });
}

HttpServer::~HttpServer()
{
    // The flag comes first, so that running answers stop early. The shutdown then wakes accept4()
    // with an error, serve() returns, and its futures wait for their tasks before the thread can
    // be joined.
    m_isEnding = true;
    shutdown(m_socket.number(), SHUT_RDWR);
    m_thread.join();
}

QString HttpServer::url(const QString& path) const
{
    return QStringLiteral("http://127.0.0.1:%1%2").arg(m_port).arg(path);
}

void HttpServer::serve()
{
    std::vector<std::future<void>> answers;
    while (true) {
        FileDescriptor connection(accept4(m_socket.number(), nullptr, nullptr, SOCK_CLOEXEC));
        if (!connection)
            return;
        // Drops finished tasks only, as destroying the future of a running one would block until
        // it is done.
        std::erase_if(answers,
            [](const auto& answer) { return answer.wait_for(0s) == std::future_status::ready; });
        answers.push_back(
            std::async(std::launch::async, [this, connection = std::move(connection)]() mutable {
                // Closed at its end, not when the next one comes.
                const auto open = std::move(connection);
                answer(open.number());
            }));
    }
}

void HttpServer::answer(int connection)
{
    QByteArray received;
    qsizetype headerEnd = -1;
    qsizetype length = 0;
    // Reads until the blank line has come and then as many bytes of body as the header announces,
    // none without a Content-Length. A client that leaves earlier gets no answer.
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
            // The text searched for has 17 characters with its line break, so the number starts at
            // position + 17. The search for the line's end starts at position + 2 to skip that
            // first line break.
            if (position >= 0)
                length
                    = lower.mid(position + 17, lower.indexOf("\r\n", position + 2) - position - 17)
                          .trimmed()
                          .toLongLong();
        }
    }
    const auto line = received.left(received.indexOf("\r\n")).split(' ');
    const auto answer = handle(
        { line.value(0), line.value(1), received.left(headerEnd), received.mid(headerEnd) });
    wait(answer.delay);
    if (answer.isHttp) {
        // With a body of 10 bytes and 5 missing ones it announces 15, and the client sees the
        // connection close too early.
        const auto head = "HTTP/1.1 " + QByteArray::number(answer.status)
            + " Test\r\nContent-Length: "
            + QByteArray::number(answer.body.size() + answer.missingBytes)
            + "\r\nConnection: close\r\n" + answer.headers + "\r\n";
        // An answer to HEAD has the length of the body but not the body.
        if (!send(connection, head) || line.value(0) == "HEAD")
            return;
    }
    send(connection, answer.body, answer.duration);
}

HttpServer::Answer HttpServer::handle(const Request& request)
{
    std::scoped_lock lock(m_handling);
    return m_handler(request);
}

void HttpServer::wait(std::chrono::milliseconds time) const
{
    const auto isEnding = [this] { return m_isEnding.load(); };
    waitUntil(time, isEnding);
}

bool HttpServer::send(int connection, const QByteArray& bytes, std::chrono::milliseconds duration)
{
    constexpr auto pause = 50ms;
    // 1000 bytes over 200 ms make 4 steps of 251 bytes, the last one shorter, with a pause between
    // them. The added 1 keeps a step from being 0 for short bodies.
    const auto steps = std::max<qsizetype>(1, duration / pause);
    const auto step = bytes.size() / steps + 1;
    for (qsizetype sent = 0; sent < bytes.size() && !m_isEnding;) {
        if (sent > 0 && duration > 0ms)
            std::this_thread::sleep_for(pause);
        const auto size = std::min(bytes.size() - sent, duration > 0ms ? step : bytes.size());
        // A client that has gone gives an error here instead of a SIGPIPE that would end the test.
        // Fewer bytes than asked may be taken, so the loop goes on from `count`.
        const auto count = ::send(connection, bytes.constData() + sent, size_t(size), MSG_NOSIGNAL);
        if (count <= 0)
            return false;
        sent += count;
    }
    return !m_isEnding;
}
