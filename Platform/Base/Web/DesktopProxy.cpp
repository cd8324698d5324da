#include "Platform/Base/Web/DesktopProxy.h"

#include "Platform/Base/AppError.h"
#include "Platform/Base/Session/BusService.h"

#include <algorithm>
#include <array>
#include <QHostAddress>

namespace {

/// The first of them that is set.
QByteArray variable(std::initializer_list<const char*> names)
{
    const auto name = std::ranges::find_if(
        names, [](const char* name) { return !qEnvironmentVariableIsEmpty(name); });
    return name == names.end() ? QByteArray() : qgetenv(*name);
}

bool isNamedInEnvironment()
{
    constexpr std::array names { "http_proxy", "https_proxy", "HTTPS_PROXY", "all_proxy",
        "ALL_PROXY" };
    return std::ranges::any_of(
        names, [](const char* name) { return !qEnvironmentVariableIsEmpty(name); });
}

}

std::optional<QByteArray> desktopProxy(const QString& url)
{
    constexpr auto timeLimit = std::chrono::seconds(1);
    // Services of the system have no user's session.
    if (isNamedInEnvironment() || qEnvironmentVariableIsEmpty("DBUS_SESSION_BUS_ADDRESS"))
        return std::nullopt;
    const BusService portal(QDBusConnection::sessionBus(), "org.freedesktop.portal.Desktop");
    if (!portal.isRunning())
        return std::nullopt;
    // The rest of the address is nobody else's business.
    auto server = QUrl(url).toString(QUrl::RemoveUserInfo | QUrl::RemovePath | QUrl::RemoveQuery
        | QUrl::RemoveFragment | QUrl::FullyEncoded);
    // The settings know no web sockets, which begin as requests.
    if (server.startsWith("ws"))
        server.replace(0, 2, "http");
    try {
        const auto answer = portal.call("/org/freedesktop/portal/desktop",
            "org.freedesktop.portal.ProxyResolver", "Lookup", { server }, timeLimit);
        auto proxy = answer.value(0).toStringList().value(0).toUtf8();
        if (proxy.isEmpty() || proxy.startsWith("direct:"))
            return std::nullopt;
        // Names are left to the proxy: this network may not know them.
        if (proxy.startsWith("socks5:"))
            proxy.replace(0, 6, "socks5h");
        return proxy;
    } catch (const AppError&) {
        return std::nullopt;
    }
}

std::optional<QByteArray> environmentProxy(const QUrl& url)
{
    // Most proxies open sockets to secure servers alone.
    const auto proxy = variable({ "https_proxy", "HTTPS_PROXY", "all_proxy", "ALL_PROXY" });
    if (proxy.isEmpty() || url.scheme() != "wss")
        return std::nullopt;
    const auto host = url.host();
    for (auto exception : QString(variable({ "no_proxy", "NO_PROXY" })).split(',')) {
        exception = exception.trimmed();
        if (exception.startsWith('.'))
            exception.remove(0, 1);
        if (exception == "*" || host == exception || host.endsWith('.' + exception)
            || QHostAddress(host).isInSubnet(QHostAddress::parseSubnet(exception)))
            return std::nullopt;
    }
    return proxy.contains("://") ? proxy : "http://" + proxy;
}

bool isOnThisMachine(const QUrl& url)
{
    return url.host() == "localhost" || QHostAddress(url.host()).isLoopback();
}
