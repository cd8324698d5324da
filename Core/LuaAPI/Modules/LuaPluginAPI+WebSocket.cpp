#include "Core/LuaAPI/HandleRegistry.h"
#include "Core/LuaAPI/LuaAPIModules.h"
#include "Core/LuaAPI/PluginCallback.h"
#include "Core/LuaAPI/PluginHttp.h"
#include "Core/LuaAPI/SocketBacklog.h"
#include "Platform/Base/Values/Base64.h"
#include "Platform/Base/Values/UniqueId.h"
#include "Platform/Base/Web/WebSocket.h"

#include <QUrl>

namespace {

const auto logTag = QStringLiteral("[WebSocket]");

struct PluginSocket {
    QString url;
    PluginCallback onClose;
    /// Set when the socket has been added, since its end may come at once.
    std::unique_ptr<WebSocket> socket = {};
};

HandleRegistry<PluginSocket>& sockets()
{
    static auto* registry = new HandleRegistry<PluginSocket>({ .type = "WebSocket",
        .idKey = "__ws_id",
        .limit = 10,
        .limitMessage = "Too many WebSocket connections (max 10)",
        .notFoundMessage = "Connection not found: ",
        .logTag = logTag,
        .started = {},
        .stopped = {},
        .cleanedUp = {},
        .plural = "connection(s)" });
    return *registry;
}

/// What the socket tells goes onto the plugin's queue, so that all of it keeps its order, and is
/// dropped there when the connection has gone.
WebSocket::Events eventsFor(
    const HandleAddress& address, const LuaOptions& options, LuaPluginAPI& api)
{
    const PluginCallback onMessage(options, "onMessage", logTag, api);
    const PluginCallback onError(options, "onError", logTag, api);
    const auto backlog = std::make_shared<SocketBacklog>();
    const auto message = [=](const QString& payload, const QString& kind) {
        if (!backlog->add(payload.size())) {
            // Ends here.
            if (sockets().take(address.plugin, address.id))
                onError.post({ address.id, HttpError(HttpError::TooLarge).text() });
            return;
        }
        address.queue->post([=] {
            backlog->remove(payload.size());
            if (sockets().find(address.plugin, address.id))
                onMessage.post({ address.id, payload, kind });
        });
    };
    return {
        .text = [=](const QString& text) { message(text, "text"); },
        .bytes = [=](const QByteArray& bytes) { message(Base64::text(bytes), "binary"); },
        .ended =
            [=](const HttpError& error) {
                Log::error(logTag, " Receive error on ", address.id, ": ", error);
                address.queue->post([=] {
                    if (sockets().take(address.plugin, address.id))
                        onError.post({ address.id, error.text() });
                });
            },
    };
}

LuaResult connect(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto [text] = arguments.all<QString>("Missing URL argument");
    if (sockets().isFull(api))
        return sockets().limitFailure();
    const QUrl url(text);
    if (!url.isValid() || url.scheme().isEmpty() || url.host().isEmpty() || text != text.trimmed())
        return LuaResult::failure("Invalid URL");

    const auto options = arguments.options(1);
    HttpHeaders headers;
    const auto given = PluginHttp::textsByName(options.value("headers"), "headers");
    for (auto header = given.begin(); header != given.end(); ++header)
        headers.set(header.key(), header.value());
    const HandleAddress address { api.number(), uniqueId(), api.queue() };
    const auto socket = std::shared_ptr<PluginSocket>(
        new PluginSocket { text, PluginCallback(options, "onClose", logTag, api) });
    auto handle = sockets().add(address, socket);
    try {
        socket->socket
            = std::make_unique<WebSocket>(text, headers, eventsFor(address, options, api));
    } catch (const HttpError&) {
        sockets().take(address.plugin, address.id);
        throw;
    }
    Log::info(logTag, " Connected: ", address.id, " -> ", url.host());
    return handle;
}

LuaResult list(LuaPluginAPI& api, const LuaArguments&)
{
    return sockets().list(api, [](const QString& id, const PluginSocket& socket) {
        return Value::dictionary({ { "id", id }, { "url", socket.url }, { "state", "open" } });
    });
}

LuaResult notFound(const QString& id) { return LuaResult::failure("Connection not found: " + id); }

LuaResult send(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto [id] = arguments.all<QString>("Invalid arguments");
    if (arguments.count() < 2)
        return LuaResult::failure("Missing data argument");
    const auto socket = sockets().find(api.number(), id);
    if (!socket)
        return notFound(id);
    const auto text = arguments.text(1);
    if (!text)
        return LuaResult::failure("Invalid data type");
    const bool isBinary = arguments.options(2).text("type") == "binary";
    // What isn't Base64 goes out as the text that it is.
    const auto bytes = isBinary ? Base64::bytes(*text) : std::nullopt;
    const auto sent = bytes ? socket->socket->send(*bytes) : socket->socket->send(*text);
    const auto outcome = LuaPluginAPI::operationWait(
        sent, OperationTimeout::shortOperation, "websocket.send(" + id + ")");
    if (!outcome)
        return LuaResult::failure("Send timed out");
    outcome->value();
    return true;
}

LuaResult close(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto [id] = arguments.all<QString>("Invalid arguments");
    // Out of the registry first, or its end would be told as an error.
    const auto socket = sockets().take(api.number(), id);
    if (!socket)
        return notFound(id);
    const auto options = arguments.options(1);
    const auto code = options.integer("code").value_or(1000);
    const auto sent = socket->socket->close({ .code = int(std::clamp<qint64>(code, 0, 5000)),
        .reason = options.text("reason").value_or(QString()) });
    socket->onClose.post({ id, sent.code, sent.reason });
    Log::info(logTag, " Closed: ", id);
    return true;
}

std::shared_ptr<PluginSocket> socketOf(const LuaPluginAPI& api, const LuaArguments& arguments)
{
    return sockets().find(api.number(), arguments.text(0).value_or(QString()));
}

LuaResult state(LuaPluginAPI& api, const LuaArguments& arguments)
{
    return socketOf(api, arguments) ? Value("open") : Value();
}

LuaResult url(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto socket = socketOf(api, arguments);
    return socket ? Value(socket->url) : Value();
}

void setup(LuaPluginAPI& api)
{
    api.registerHiddenFunctions({
        { .name = "__ws_send", .handler = send, .failureValue = false },
        { .name = "__ws_close", .handler = close, .failureValue = false },
        { .name = "__ws_state", .handler = state },
        { .name = "__ws_url", .handler = url },
    });
    api.engine().execute(R"lua(
        __WebSocketMT = { __index = {
            send = function(self, ...) return __ws_send(self.__ws_id, ...) end,
            close = function(self, opts) return __ws_close(self.__ws_id, opts) end,
            state = function(self) return __ws_state(self.__ws_id) end,
            url = function(self) return __ws_url(self.__ws_id) end,
        } }
    )lua");
    sockets().installCleanup(api);
}

}

const LuaAPIModule& webSocketModule()
{
    static const LuaAPIModule module {
        .path = "app.websocket",
        .permission = "websocket",
        .functions = {
            { .name = "connect", .handler = connect },
            sockets().stopAllFunction("closeAll"),
            { .name = "list", .handler = list },
        },
        .setup = setup,
    };
    return module;
}
