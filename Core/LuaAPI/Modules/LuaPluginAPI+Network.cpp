#include "Core/LuaAPI/EventWatchers.h"
#include "Core/LuaAPI/LuaAPIModules.h"
#include "Core/LuaAPI/NetworkAPIEndpoint.h"
#include "Core/LuaAPI/PluginHttp.h"
#include "Platform/Base/Web/HostNames.h"
#include "Platform/Base/Web/NetworkPath.h"
#include "Platform/Base/Web/Ping.h"

#include <cmath>

namespace {

const auto networkChanged = QStringLiteral("networkChanged");

EventWatchers& watchers()
{
    static auto* registry = new EventWatchers({
        .type = "NetworkWatcher",
        .idKey = "__network_watcher_id",
        .idPrefix = "nw_",
        .stopFunction = "__network_watcher_stop",
        .limit = 5,
        .limitMessage = "Maximum network watcher limit reached (5)",
        .logTag = "[LuaPluginAPI+Network]",
    });
    return *registry;
}

QString typeName(NetworkKind kind)
{
    switch (kind) {
    case NetworkKind::Wifi: return "wifi";
    case NetworkKind::Ethernet: return "ethernet";
    case NetworkKind::Loopback: return "loopback";
    case NetworkKind::Vpn: return "vpn";
    case NetworkKind::Bridge: return "bridge";
    case NetworkKind::Cellular:
    case NetworkKind::Other: return "other";
    }
    Q_UNREACHABLE();
}

LuaResult interfaces(LuaPluginAPI&, const LuaArguments&)
{
    Value::List addresses;
    for (const auto& address : NetworkInterfaces::addresses()) {
        auto table = Value::dictionary({
            { "name", address.interface },
            { "ip", address.address },
            { "type", typeName(address.kind) },
            { "isUp", address.isUp },
            { "family", address.isIPv6 ? "ipv6" : "ipv4" },
        });
        if (const auto hardware = NetworkInterfaces::hardwareAddress(address.interface))
            table.insert("mac", *hardware);
        addresses.append(table);
    }
    return addresses;
}

LuaResult localIP(LuaPluginAPI&, const LuaArguments&)
{
    for (const auto& address : NetworkInterfaces::addresses()) {
        const bool isLocal
            = address.kind == NetworkKind::Wifi || address.kind == NetworkKind::Ethernet;
        if (isLocal && address.isUp && !address.isIPv6)
            return address.address;
    }
    return nullptr;
}

LuaResult wifiSSID(LuaPluginAPI&, const LuaArguments&)
{
    if (!NetworkInterfaces::knowsWifi())
        return LuaResult::failure("CoreWLAN not available");
    return NetworkInterfaces::wifiName();
}

LuaResult wifiSignal(LuaPluginAPI&, const LuaArguments&)
{
    if (!NetworkInterfaces::knowsWifi())
        return LuaResult::failure("CoreWLAN not available");
    return NetworkInterfaces::wifiSignal();
}

LuaResult isConnected(LuaPluginAPI&, const LuaArguments&)
{
    return NetworkPath::shared().current().isConnected;
}

LuaResult externalIP(LuaPluginAPI& api, const LuaArguments&)
{
    if (api.isInCoroutine())
        return LuaResult::request("network.externalIP");
    return LuaPluginAPI::checkedHTTPResult(PluginHttp::get(NetworkAPIEndpoint::externalIP()));
}

QString interfaceType(const NetworkPath::State& state)
{
    if (!state.isConnected)
        return "none";
    switch (state.kind) {
    case NetworkKind::Wifi: return "wifi";
    case NetworkKind::Ethernet: return "wired";
    case NetworkKind::Cellular: return "cellular";
    default: return "other";
    }
}

LuaResult watch(LuaPluginAPI& api, const LuaArguments& arguments)
{
    if (arguments.text(0) != networkChanged)
        return LuaResult::failure("Invalid event. Must be networkChanged");
    const auto callback = watcherCallback(arguments);
    return watchers().start(api, callback, networkChanged, [](const HandleAddress& address) {
        return NetworkPath::shared().observe([address](const NetworkPath::State& state) {
            const auto event = Value::dictionary({
                { "type", networkChanged },
                { "isConnected", state.isConnected },
                { "interfaceType", interfaceType(state) },
                { "isExpensive", state.isExpensive },
            });
            watchers().deliver(address, { event });
        });
    });
}

LuaResult dns(LuaPluginAPI&, const LuaArguments&) { return HostNames::servers(); }

LuaResult resolve(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto host = arguments.text(0).value_or(QString());
    if (host.isEmpty())
        return LuaResult::failure("hostname required", LuaErrorCode::InvalidArgument);
    try {
        const auto addresses = HostNames::addresses(host);
        return addresses.isEmpty() ? LuaResult::failure("no addresses resolved")
                                   : LuaResult(addresses);
    } catch (const AppError& error) {
        return LuaResult::failure("resolve failed: " + error.text());
    }
}

LuaResult ping(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto host = arguments.text(0).value_or(QString());
    if (host.isEmpty())
        return LuaResult::failure("host required", LuaErrorCode::InvalidArgument);
    constexpr auto most = 30;
    const auto options = arguments.options(1);
    const auto count = int(std::clamp<qint64>(options.integer("count").value_or(4), 1, most));
    const auto seconds = options.number("timeout").value_or(2);
    // Also what isn't a number ends up between the limits.
    const auto limit = seconds < most ? std::max(std::round(seconds), 1.0) : most;
    try {
        const auto result = Ping::measure(host, count, std::chrono::seconds(int(limit)));
        return Value::dictionary({
            { "loss", result.loss },
            { "rtt_min", result.shortest },
            { "rtt_avg", result.average },
            { "rtt_max", result.longest },
            { "count", count },
        });
    } catch (const AppError& error) {
        return LuaResult::failure("ping launch failed: " + error.text());
    }
}

}

const LuaAPIModule& networkModule()
{
    static const LuaAPIModule module {
        .path = "app.network",
        .permission = "network",
        .functions = {
            { .name = "interfaces", .handler = interfaces },
            { .name = "localIP", .handler = localIP },
            { .name = "wifiSSID", .handler = wifiSSID },
            { .name = "wifiSignal", .handler = wifiSignal },
            { .name = "isConnected", .handler = isConnected },
            { .name = "externalIP", .handler = externalIP },
            { .name = "watch", .since = "1.1.0", .handler = watch },
            watchers().stopAllWatchers(),
            watchers().listWatchers(),
            { .name = "dns", .since = "1.1.0", .handler = dns },
            { .name = "resolve", .since = "1.3.0", .handler = resolve },
            { .name = "ping", .since = "1.3.0", .handler = ping },
        },
        .setup = [](LuaPluginAPI& api) { watchers().install(api); },
    };
    return module;
}
