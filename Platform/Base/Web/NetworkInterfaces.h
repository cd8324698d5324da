#pragma once

#include <optional>
#include <QList>
#include <QString>

enum class NetworkKind { Wifi, Ethernet, Cellular, Loopback, Vpn, Bridge, Other };

/// One address of a network interface.
struct NetworkAddress {
    QString interface;
    /// In numbers; with "%" and the interface where it holds only there.
    QString address;
    bool isIPv6 = false;
    bool isUp = false;
    NetworkKind kind = NetworkKind::Other;
};

/// The connections of the machine, as the system has them now.
namespace NetworkInterfaces {

QList<NetworkAddress> addresses();
/// `folder` describes one interface.
NetworkKind kind(const QString& interface, const QString& folder);
NetworkKind kind(const QString& interface);
/// Such as "00:1a:2b:3c:4d:5e".
std::optional<QString> hardwareAddress(const QString& interface);

/// Can this system tell anything about Wi-Fi?
bool knowsWifi();
/// The name of the network that the first Wi-Fi interface has joined.
std::optional<QString> wifiName();
/// In dBm.
std::optional<int> wifiSignal();
/// Of one interface in the system's list.
std::optional<int> wifiSignal(const QString& interface, const QString& list);

}
