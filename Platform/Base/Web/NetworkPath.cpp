/*
 * Tells whether there is a way to the internet, over which kind of interface, and whether it is
 * metered. The state is always worked out as a whole: the own address on the default way is looked
 * up among the interfaces' addresses, and NetworkManager is asked about the cost. The first
 * observer starts two sources of hints, the bus and a thread that listens to the kernel. Both only
 * post a comparison to the queue, which alone touches the last state and tells observers of a
 * difference.
 */
#include "Platform/Base/Web/NetworkPath.h"

#include "Platform/Base/Files/FileDescriptor.h"
#include "Platform/Base/Queues/Rx.h"
#include "Platform/Base/Queues/SerialQueue.h"
#include "Platform/Base/Session/BusService.h"

#include <arpa/inet.h>
#include <linux/netlink.h>
#include <linux/rtnetlink.h>
#include <netdb.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <thread>

namespace {

const auto managerPath = QStringLiteral("/org/freedesktop/NetworkManager");
const auto managerInterface = QStringLiteral("org.freedesktop.NetworkManager");

/// The own address on the way to another one. Nothing is sent, but without a way there is none.
template <class Address> std::optional<QString> ownAddress(const Address& destination)
{
    const FileDescriptor socket(::socket(
        reinterpret_cast<const sockaddr&>(destination).sa_family, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    Address own {};
    socklen_t length = sizeof own;
    // For a datagram socket, connect only chooses the route, and with it the own address that
    // getsockname then reads.
    if (connect(
            socket.number(), reinterpret_cast<const sockaddr*>(&destination), sizeof destination)
            != 0
        || getsockname(socket.number(), reinterpret_cast<sockaddr*>(&own), &length) != 0)
        return std::nullopt;
    char text[NI_MAXHOST] = "";
    getnameinfo(reinterpret_cast<const sockaddr*>(&own), length, text, sizeof text, nullptr, 0,
        NI_NUMERICHOST);
    return QString::fromLatin1(text);
}

std::optional<QString> ownAddress()
{
    // Addresses that documents use as examples; no computer has them.
    sockaddr_in destination {};
    destination.sin_family = AF_INET;
    destination.sin_port = htons(9);
    inet_pton(AF_INET, "192.0.2.1", &destination.sin_addr);
    // IPv6 is tried only when there is no way over IPv4.
    if (const auto address = ownAddress(destination))
        return address;
    sockaddr_in6 destination6 {};
    destination6.sin6_family = AF_INET6;
    destination6.sin6_port = htons(9);
    inet_pton(AF_INET6, "2001:db8::1", &destination6.sin6_addr);
    return ownAddress(destination6);
}

class SystemNetworkPath : public NetworkPath {
public:
    State current() override
    {
        const auto address = ownAddress();
        if (!address)
            return {};
        State state { .isConnected = true };
        // Both texts were written by getnameinfo in numbers, so they can be compared. Without a
        // match the kind stays Other.
        for (const auto& candidate : NetworkInterfaces::addresses()) {
            if (candidate.address == *address)
                state.kind = candidate.kind;
        }
        // 1: yes, 3: probably.
        const auto metered = m_manager.isOffered()
            ? m_manager.properties(managerPath, managerInterface)["Metered"].toInt()
            : 0;
        state.isExpensive = metered == 1 || metered == 3;
        return state;
    }

    Disposable observe(std::function<void(const State& state)> handler) override
    {
        // All in one job on the queue, so no compare() comes between the subscription and the
        // first call. Only the first observer finds m_last empty and starts the sources.
        return m_queue.sync([&] {
            if (!m_last) {
                m_last = current();
                follow();
            }
            const auto subscription = m_changes.subscribe(handler);
            handler(*m_last);
            return subscription;
        });
    }

private:
    void follow()
    {
        // The callback may come on another thread, while m_last belongs to the queue; so it only
        // posts.
        m_manager.observe(managerPath, "org.freedesktop.DBus.Properties", "PropertiesChanged",
            [this](const QDBusMessage&) { m_queue.post([this] { compare(); }); });
        std::thread([this] { readMessages(); }).detach();
    }

    void compare()
    {
        const auto now = current();
        // Stores the new state and compares the old one with it, so a hint that changed nothing
        // reaches nobody.
        if (std::exchange(m_last, now) != now)
            m_changes.send(now);
    }

    /// The system tells of links, addresses and routes; the state itself is asked anew.
    void readMessages()
    {
        const FileDescriptor socket(::socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, NETLINK_ROUTE));
        sockaddr_nl address {};
        address.nl_family = AF_NETLINK;
        address.nl_groups = RTMGRP_LINK | RTMGRP_IPV4_IFADDR | RTMGRP_IPV6_IFADDR
            | RTMGRP_IPV4_ROUTE | RTMGRP_IPV6_ROUTE;
        if (bind(socket.number(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0)
            return;
        std::array<char, 16 * 1024> messages;
        while (true) {
            const auto count = recv(socket.number(), messages.data(), messages.size(), 0);
            // ENOBUFS means that messages were lost. That does no harm, as their content is never
            // looked at.
            if (count < 0 && errno != ENOBUFS && errno != EINTR)
                return;
            // One change has several messages.
            constexpr auto pause = 100;
            pollfd more { socket.number(), POLLIN, 0 };
            // Compares only after 100 ms of quiet: five messages 10 ms apart cause one comparison,
            // 100 ms after the last.
            if (poll(&more, 1, pause) == 0)
                m_queue.post([this] { compare(); });
        }
    }

    const BusService m_manager { QDBusConnection::systemBus(), managerInterface };
    SerialQueue m_queue { "net.brenlow.Tevolta.networkPath" };
    // Only on the queue.
    std::optional<State> m_last;
    Subject<State> m_changes;
};

}

NetworkPath& NetworkPath::real()
{
    // Never deleted, because the detached thread goes on using it.
    static auto* path = new SystemNetworkPath;
    return *path;
}
