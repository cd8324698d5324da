#include "Core/Data/AppPaths.h"
#include "Core/LuaAPI/HandleRegistry.h"
#include "Core/LuaAPI/LuaAPIModules.h"
#include "Core/LuaAPI/PluginCallback.h"
#include "Core/UI/WebPages.h"
#include "Platform/Base/Queues/GlobalQueue.h"
#include "Platform/Base/Queues/MainQueue.h"

namespace {

const auto logTag = QStringLiteral("[WebView]");

/// A window that counts for its plugin. It closes with this object.
struct OpenWebView {
    explicit OpenWebView(QString id)
        : id(std::move(id))
    {
    }
    ~OpenWebView()
    {
        // The main thread may be waiting for the end of this plugin.
        MainQueue::post([id = id] { WebPages::shared().closeAll({ id }); });
    }

    const QString id;
};

HandleRegistry<OpenWebView>& openWebViews()
{
    static auto* registry = new HandleRegistry<OpenWebView>({
        .type = "WebView",
        .idKey = "__webview_id",
        .limit = 5,
        .limitMessage = "Too many webview windows (max 5)",
        .logTag = logTag,
        .started = {},
        .stopped = {},
        .cleanedUp = {},
        .plural = "webview(s)",
    });
    return *registry;
}

WebPanels::Options readOptions(const LuaOptions& options, const QString& pluginId)
{
    const WebPanels::Options usual;
    return {
        .title = options.shownText("title").value_or(QString()),
        .width = options.number("width").value_or(usual.width),
        .height = options.number("height").value_or(usual.height),
        .x = options.number("x"),
        .y = options.number("y"),
        .isResizable = options.boolean("resizable").value_or(true),
        .isClosable = options.boolean("closable").value_or(true),
        .url = options.text("url"),
        .html = options.text("html"),
        .storage = AppPaths::pluginPagesDirectory(pluginId),
    };
}

/// Keeps the plugin until the window has closed, whoever closes it, and makes room for another.
void followUntilClosed(LuaPluginAPI& api, const QString& id, const PluginCallback& onClose)
{
    GlobalQueue::post([api = api.shared_from_this(), id, onClose] {
        WebPages::shared().waitForEvent(id);
        openWebViews().take(api->number(), id);
        // It may store what was written there.
        onClose.post({ id }, [api](const LuaError& error) {
            if (!api->engine().isAskedToEnd())
                api->showFailure(error);
        });
    });
}

/// Whoever asks a page also closes it when its user is done. Once that has failed, a page that only
/// its plugin closes could stay for good.
void letUserCloseAfterFailure(LuaPluginAPI& api, const QString& id)
{
    api.addUndo("page " + id, [id] { WebPages::shared().letUserClose(id); });
}

LuaResult open(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto options = arguments.options(0);
    if (!options)
        return LuaResult::failure("Missing opts argument");
    if (openWebViews().isFull(api))
        return openWebViews().limitFailure();
    const auto id = WebPages::shared().open(readOptions(options, api.pluginId()), api.pluginId());
    const auto window = std::make_shared<OpenWebView>(id);
    const auto handle = openWebViews().add({ api.number(), id, api.queue() }, window);
    api.addRunEnding([id] { WebPages::shared().leaveToUser(id); }, window);
    letUserCloseAfterFailure(api, id);
    followUntilClosed(api, id, PluginCallback(options, "onClose", logTag, api));
    return handle;
}

/// The id of one of the plugin's own windows; throws when it has none of this id.
QString ownWebView(const LuaPluginAPI& api, const QString& id)
{
    if (!openWebViews().find(api.number(), id))
        throw AppError("LuaPluginAPI", 0, "WebView not found: " + id);
    return id;
}

LuaResult eval(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto [id, script] = arguments.all<QString, QString>("Invalid arguments");
    // A script without end would hold the plugin's queue for ever.
    const auto isRunOver = std::make_shared<std::atomic<bool>>(false);
    api.addRunEnding([isRunOver] { *isRunOver = true; });
    letUserCloseAfterFailure(api, id);
    return WebPages::shared().evaluate(ownWebView(api, id), script,
        [&api, isRunOver] { return api.engine().stopsWork() || *isRunOver; });
}

LuaResult loadHTML(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto [id, html] = arguments.all<QString, QString>("Invalid arguments");
    WebPages::shared().show(ownWebView(api, id), html);
    return true;
}

LuaResult loadURL(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto [id, url] = arguments.all<QString, QString>("Invalid arguments");
    WebPages::shared().load(ownWebView(api, id), url);
    return true;
}

LuaResult close(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto [id] = arguments.all<QString>("Invalid arguments");
    // At once, so that the plugin can open the next one.
    const auto window = openWebViews().take(api.number(), id);
    if (!window)
        return LuaResult::failure("WebView not found: " + id);
    WebPages::shared().close(id);
    return true;
}

void setup(LuaPluginAPI& api)
{
    api.registerHiddenFunctions({
        { .name = "__webview_eval", .handler = eval },
        { .name = "__webview_loadHTML", .handler = loadHTML, .failureValue = false },
        { .name = "__webview_loadURL", .handler = loadURL, .failureValue = false },
        { .name = "__webview_close", .handler = close, .failureValue = false },
    });
    api.engine().execute(R"lua(
        __WebViewMT = { __index = {
            eval = function(self, script) return __webview_eval(self.__webview_id, script) end,
            loadHTML = function(self, html) return __webview_loadHTML(self.__webview_id, html) end,
            loadURL = function(self, url) return __webview_loadURL(self.__webview_id, url) end,
            close = function(self) return __webview_close(self.__webview_id) end,
        } }
    )lua");
    openWebViews().installCleanup(api);
}

}

const LuaAPIModule& webViewModule()
{
    static const LuaAPIModule module {
        .path = "app.webview",
        .permission = "webview",
        .functions = {
            { .name = "open", .handler = open },
            openWebViews().stopAllFunction("closeAll"),
        },
        .setup = setup,
    };
    return module;
}
