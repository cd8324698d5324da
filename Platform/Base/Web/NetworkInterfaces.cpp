/*
 * Lists the machine's network addresses and finds out an interface's kind, hardware address and
 * Wi-Fi state. Nothing is kept between calls: each one reads the system's files or asks the kernel
 * anew. The kind comes from the interface's folder first and from its name last, and the list of
 * addresses, the hardware address and the search for a Wi-Fi interface all rely on it. The name of
 * the network, and the signal when no interface is given, concern only the first Wi-Fi interface
 * found.
 */
#include "Platform/Base/Web/NetworkInterfaces.h"

#include "Platform/Base/Files/FileDescriptor.h"
#include "Platform/Base/Files/SystemText.h"

#include <ifaddrs.h>
#include <memory>
#include <netdb.h>
#include <QDir>
#include <QFile>
// Not together with net/if.h, which defines the same.
#include <linux/wireless.h>
#include <sys/ioctl.h>

namespace {

constexpr auto interfacesFolder = "/sys/class/net";
constexpr auto wirelessList = "/proc/net/wireless";

QString folderOf(const QString& interface)
{
    return QLatin1String(interfacesFolder) + '/' + interface;
}

/// Only for interfaces of which the system tells nothing.
NetworkKind kindByName(const QString& interface)
{
    struct Prefix {
        const char* text;
        NetworkKind kind;
    };
    // The first match wins, so "en0" must stand before "en": "en0" gives Wifi, "en1" gives
    // Ethernet.
    for (const auto& prefix :
        { Prefix { "en0", NetworkKind::Wifi }, Prefix { "en", NetworkKind::Ethernet },
            Prefix { "lo", NetworkKind::Loopback }, Prefix { "utun", NetworkKind::Vpn },
            Prefix { "ipsec", NetworkKind::Vpn }, Prefix { "bridge", NetworkKind::Bridge } }) {
        if (interface.startsWith(prefix.text))
            return prefix.kind;
    }
    return NetworkKind::Other;
}

std::optional<QString> firstWifi()
{
    // entryList sorts by name, so of wlan0 and wlan1 it is wlan0 that counts.
    for (const auto& interface :
        QDir(interfacesFolder).entryList(QDir::Dirs | QDir::NoDotAndDotDot)) {
        if (NetworkInterfaces::kind(interface) == NetworkKind::Wifi)
            return interface;
    }
    return std::nullopt;
}

}

QList<NetworkAddress> NetworkInterfaces::addresses()
{
    ifaddrs* first = nullptr;
    if (getifaddrs(&first) != 0)
        return {};
    // Frees the whole chain on return; the result holds its own strings.
    const std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> list(first, freeifaddrs);
    QList<NetworkAddress> addresses;
    for (const auto* entry = first; entry; entry = entry->ifa_next) {
        // An entry may come without an address.
        if (!entry->ifa_addr)
            continue;
        const auto family = entry->ifa_addr->sa_family;
        if (family != AF_INET && family != AF_INET6)
            continue;
        // getnameinfo wants the size that belongs to the family.
        const auto length = family == AF_INET ? sizeof(sockaddr_in) : sizeof(sockaddr_in6);
        char text[NI_MAXHOST] = "";
        // Only writes the address in numbers, without asking a name server. On failure the text
        // stays empty.
        getnameinfo(
            entry->ifa_addr, socklen_t(length), text, sizeof text, nullptr, 0, NI_NUMERICHOST);
        const auto name = QString::fromLocal8Bit(entry->ifa_name);
        addresses.append({
            .interface = name,
            .address = QString::fromLatin1(text),
            .isIPv6 = family == AF_INET6,
            .isUp = (entry->ifa_flags & IFF_UP) != 0,
            .kind = kind(name),
        });
    }
    return addresses;
}

NetworkKind NetworkInterfaces::kind(const QString& interface)
{
    // Addresses may have a label of their own, such as "eth0:1".
    return kind(interface, folderOf(interface.section(':', 0, 0)));
}

NetworkKind NetworkInterfaces::kind(const QString& interface, const QString& folder)
{
    const auto description = systemText(folder + "/uevent");
    // Compares whole lines, so a longer type that merely begins alike doesn't match.
    const auto is = [&](const char* type) {
        return description.split('\n').contains(QLatin1String("DEVTYPE=") + type);
    };
    // These tests must come before the numbers: a Wi-Fi interface usually has type 1 as well and
    // would pass for Ethernet.
    if (is("wlan") || QFile::exists(folder + "/wireless"))
        return NetworkKind::Wifi;
    if (is("wwan"))
        return NetworkKind::Cellular;
    if (is("bridge"))
        return NetworkKind::Bridge;
    if (is("wireguard") || QFile::exists(folder + "/tun_flags"))
        return NetworkKind::Vpn;
    // The numbers of the protocol that finds addresses.
    switch (systemText(folder + "/type").toInt()) {
    case 1: return NetworkKind::Ethernet;
    case 772: return NetworkKind::Loopback;
    case 512: return NetworkKind::Vpn;
    default: return kindByName(interface);
    }
}

std::optional<QString> NetworkInterfaces::hardwareAddress(const QString& interface)
{
    // Six pairs of digits and five colons: 6 * 2 + 5. An address of another length gives none.
    constexpr auto length = 17;
    const auto address = systemText(folderOf(interface.section(':', 0, 0)) + "/address");
    // The loopback has one of zeros, which means none.
    const bool isAddress = address.size() == length && kind(interface) != NetworkKind::Loopback;
    return isAddress ? std::optional(address) : std::nullopt;
}

bool NetworkInterfaces::knowsWifi() { return QFile::exists(wirelessList); }

std::optional<QString> NetworkInterfaces::wifiName()
{
    const auto interface = firstWifi();
    // Only carries the ioctl; nothing is sent through it.
    const FileDescriptor socket(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    if (!interface || !socket)
        return std::nullopt;
    char name[IW_ESSID_MAX_SIZE + 1] = "";
    iwreq request {};
    qstrncpy(request.ifr_name, interface->toLocal8Bit().constData(), IFNAMSIZ);
    request.u.essid.pointer = name;
    request.u.essid.length = sizeof name;
    // On success the length is that of the name, no longer that of the buffer. 0 means that there
    // is no name to tell.
    if (ioctl(socket.number(), SIOCGIWESSID, &request) != 0 || request.u.essid.length == 0)
        return std::nullopt;
    return QString::fromUtf8(name, std::min<int>(request.u.essid.length, IW_ESSID_MAX_SIZE));
}

std::optional<int> NetworkInterfaces::wifiSignal()
{
    const auto interface = firstWifi();
    return interface ? wifiSignal(*interface, systemText(wirelessList)) : std::nullopt;
}

std::optional<int> NetworkInterfaces::wifiSignal(const QString& interface, const QString& list)
{
    for (const auto& line : list.split('\n')) {
        // "wlan0: 0000 70. -40. -256" is split so that field 3 is "-40.", which gives -40. The
        // headings of the list fail the comparison of the first field.
        const auto fields = line.simplified().split(' ');
        constexpr auto levelField = 3;
        if (fields.first() != interface + ':' || fields.size() <= levelField)
            continue;
        // The point after it says that the value is new.
        const auto level = int(fields[levelField].toDouble());
        return level != 0 ? std::optional(level) : std::nullopt;
    }
    return std::nullopt;
}
