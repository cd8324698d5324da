#include "Platform/Base/Web/DesktopProxy.h"

#include "Platform/Base/AppError.h"
#include "Platform/Base/Session/BusService.h"

#include <algorithm>
#include <array>
#include <QUrl>

namespace {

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
