#include "Core/LuaAPI/LuaAPIModules.h"
#include "Core/LuaAPI/LuaPluginAPI.h"
#include "Core/LuaAPI/PluginHttp.h"
#include "Platform/Base/Log.h"

namespace {

/// In a coroutine the plugin's queue stays free: the request goes on by itself.
template <class Work>
LuaResult requestOrPerform(
    LuaPluginAPI& api, const QString& operation, const Value::Dictionary& parameters, Work&& work)
{
    if (!api.isInCoroutine())
        return work();
    Log::debug("[HTTP] HTTP request");
    return LuaResult::request(operation, parameters);
}

/// The whole table. What is of another kind in it counts as missing, and the author hears of that.
const Value& tableOf(
    const LuaOptions& options, const QStringList& texts, const QStringList& ofSeveralKinds)
{
    for (const auto& key : texts)
        options.text(key);
    options.number("timeout");
    return options.asValue(ofSeveralKinds);
}

LuaResult get(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto [url] = arguments.all<QString>("Missing URL argument");
    const auto& headers = arguments.value(1);
    return requestOrPerform(api, "http.get", { { "url", url }, { "headers", headers } },
        [&] { return PluginHttp::get(url, headers); });
}

LuaResult post(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto url = arguments.text(0);
    if (!url || arguments.count() < 2)
        return LuaResult::failure("Missing URL argument");
    const auto& data = arguments.valueUnlessFailed(1);
    const auto& headers = arguments.value(2);
    // Meant by some, but not by who sends what couldn't be read.
    if (data.isNull())
        api.noteOnce("app.http.post sends nothing, as argument 2 is nil");
    return requestOrPerform(api, "http.post",
        { { "url", *url }, { "data", data }, { "headers", headers } },
        [&] { return PluginHttp::post(*url, data, headers); });
}

LuaResult request(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto options = arguments.options(0);
    if (!options.text("url"))
        return LuaResult::failure("Missing opts table with url field");
    options.boolean("followRedirects");
    const auto& request = tableOf(options, { "url", "method" }, { "headers", "body" });
    return requestOrPerform(
        api, "http.request", *request.dictionary(), [&] { return PluginHttp::request(request); });
}

LuaResult download(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto [url, path] = arguments.all<QString, QString>("Missing URL or savePath argument");
    const auto& headers = arguments.value(2);
    return requestOrPerform(api, "http.download",
        { { "url", url }, { "savePath", path }, { "headers", headers } },
        [&] { return PluginHttp::download(url, path, headers); });
}

LuaResult upload(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto url = arguments.text(0);
    const auto options = arguments.options(1);
    if (!url || !options)
        return LuaResult::failure("Missing URL or opts argument");
    const auto& upload = tableOf(options, { "file", "fieldName", "fileName", "mimeType", "method" },
        { "fields", "headers" });
    return requestOrPerform(api, "http.upload", { { "url", *url }, { "opts", upload } },
        [&] { return PluginHttp::upload(*url, upload); });
}

}

const LuaAPIModule& httpModule()
{
    static const LuaAPIModule module {
        .path = "app.http",
        .permission = "http",
        .functions = {
            { .name = "get", .handler = get, .takesFunctions = false },
            { .name = "post", .handler = post, .takesFunctions = false },
            { .name = "request", .handler = request, .takesFunctions = false },
            { .name = "download", .handler = download, .failureValue = false, .takesFunctions = false },
            { .name = "upload", .handler = upload, .takesFunctions = false },
        },
    };
    return module;
}
