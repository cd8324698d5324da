#include "Platform/Base/Processes/MessageSocket.h"

#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/SystemError.h"

#include <algorithm>
#include <cstring>
#include <QtEndian>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>

namespace {

// Far above every message. Text that another program prints into the socket reads as a greater
// length, so it is refused and never taken for a message.
constexpr quint64 greatestLength = quint64(1) << 40;
// Memory grows with the bytes that have really arrived, whatever length was announced.
constexpr qsizetype pieceLength = 1 << 20;

FileDescriptor makeSocket()
{
    // Closed on exec: a child that held the link open would hide the end of this process.
    FileDescriptor socket(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    if (!socket)
        throw SystemError();
    return socket;
}

sockaddr_un address(const QString& path)
{
    const auto name = pathBytes(path);
    sockaddr_un address {};
    address.sun_family = AF_UNIX;
    if (size_t(name.size()) >= sizeof address.sun_path)
        throw SystemError(ENAMETOOLONG);
    std::memcpy(address.sun_path, name.constData(), name.size());
    return address;
}

}

MessageSocket MessageSocket::connectTo(const QString& path)
{
    auto socket = makeSocket();
    const auto place = address(path);
    if (::connect(socket.number(), reinterpret_cast<const sockaddr*>(&place), sizeof place) != 0)
        throw SystemError();
    return MessageSocket(std::move(socket));
}

MessageSocket::Peer MessageSocket::peer() const
{
    ucred credentials {};
    socklen_t size = sizeof credentials;
    if (::getsockopt(m_socket.number(), SOL_SOCKET, SO_PEERCRED, &credentials, &size) != 0)
        throw SystemError();
    return { credentials.pid, credentials.uid };
}

bool MessageSocket::hasWaitingBytes() const
{
    char byte;
    return ::recv(m_socket.number(), &byte, 1, MSG_PEEK | MSG_DONTWAIT) >= 0 || errno != EAGAIN;
}

void MessageSocket::send(const QByteArray& message)
{
    const auto length = qToBigEndian<quint64>(message.size());
    iovec parts[] {
        { const_cast<quint64*>(&length), sizeof length },
        { const_cast<char*>(message.constData()), size_t(message.size()) },
    };
    msghdr header {};
    header.msg_iov = parts;
    header.msg_iovlen = 2;

    std::scoped_lock lock(m_sending);
    while (header.msg_iovlen > 0) {
        // Without a signal: ignoring SIGPIPE for the process would pass on to its children.
        auto sent = ::sendmsg(m_socket.number(), &header, MSG_NOSIGNAL);
        if (sent < 0 && errno == EINTR)
            continue;
        if (sent < 0)
            throw SystemError();
        while (header.msg_iovlen > 0 && size_t(sent) >= header.msg_iov->iov_len) {
            sent -= header.msg_iov->iov_len;
            ++header.msg_iov;
            --header.msg_iovlen;
        }
        if (header.msg_iovlen > 0) {
            header.msg_iov->iov_base = static_cast<char*>(header.msg_iov->iov_base) + sent;
            header.msg_iov->iov_len -= sent;
        }
    }
}

std::optional<QByteArray> MessageSocket::receive(const SenderCheck& check)
{
    quint64 header = 0;
    const auto headerRead = read(reinterpret_cast<char*>(&header), sizeof header, check);
    if (headerRead == 0)
        return std::nullopt;
    const auto length = qFromBigEndian(header);
    if (headerRead < qsizetype(sizeof header) || length > greatestLength)
        throw SystemError(EBADMSG);

    QByteArray message;
    while (quint64(message.size()) < length) {
        const auto done = message.size();
        const auto wanted = std::min(qsizetype(length) - done, std::max(pieceLength, done));
        message.resize(done + wanted);
        if (read(message.data() + done, wanted, check) < wanted)
            throw SystemError(EBADMSG);
    }
    return message;
}

qsizetype MessageSocket::read(char* bytes, qsizetype count, const SenderCheck& check)
{
    qsizetype done = 0;
    while (done < count) {
        iovec part { bytes + done, size_t(count - done) };
        alignas(cmsghdr) char control[CMSG_SPACE(sizeof(ucred))];
        msghdr header {};
        header.msg_iov = &part;
        header.msg_iovlen = 1;
        header.msg_control = control;
        header.msg_controllen = sizeof control;

        const auto received = ::recvmsg(m_socket.number(), &header, MSG_CMSG_CLOEXEC);
        if (received < 0 && errno == EINTR)
            continue;
        if (received < 0)
            throw SystemError();
        if (received == 0)
            break;
        if (check) {
            // One read never mixes the bytes of two senders.
            Peer sender { 0, uid_t(-1) };
            const auto* item = CMSG_FIRSTHDR(&header);
            if (item && item->cmsg_level == SOL_SOCKET && item->cmsg_type == SCM_CREDENTIALS) {
                ucred credentials;
                std::memcpy(&credentials, CMSG_DATA(item), sizeof credentials);
                sender = { credentials.pid, credentials.uid };
            }
            check(sender);
        }
        done += received;
    }
    return done;
}

void MessageSocket::shutdown() { ::shutdown(m_socket.number(), SHUT_RDWR); }

MessageListener::MessageListener(const QString& path)
    : m_socket(makeSocket())
{
    // It gets its name last: whoever finds it can connect.
    const auto place = address(path + ".new");
    ::unlink(place.sun_path);
    // Accepted sockets inherit this, so that even the first byte names its sender.
    const int on = 1;
    if (::setsockopt(m_socket.number(), SOL_SOCKET, SO_PASSCRED, &on, sizeof on) != 0
        || ::bind(m_socket.number(), reinterpret_cast<const sockaddr*>(&place), sizeof place) != 0
        || ::chmod(place.sun_path, 0666) != 0 || ::listen(m_socket.number(), SOMAXCONN) != 0
        || ::rename(place.sun_path, pathBytes(path).constData()) != 0)
        throw SystemError();
}

MessageSocket MessageListener::accept() const
{
    while (true) {
        FileDescriptor socket(::accept4(m_socket.number(), nullptr, nullptr, SOCK_CLOEXEC));
        if (socket)
            return MessageSocket(std::move(socket));
        if (errno != EINTR && errno != ECONNABORTED)
            throw SystemError();
    }
}
