/*
 * Keeps the callback from a plugin's table of options and runs it later on the plugin's queue. The
 * constructor stores the function, or else the type name of what stood in its place; post() then
 * queues a call, warns about the wrong type, or does nothing when the option was missing. The API
 * is held weakly, so a kept callback doesn't keep it alive, and calls after its end are dropped.
 */
#include "Core/LuaAPI/PluginCallback.h"

#include "Core/LuaAPI/LuaPluginAPI.h"
#include "Platform/Base/Log.h"

namespace {

QString luaTypeName(const Value& value)
{
    switch (value.kind()) {
    // isGiven() takes the empty name for nothing given, so no other kind may return one.
    case Value::Kind::Null: return {};
    case Value::Kind::Boolean: return QStringLiteral("boolean");
    case Value::Kind::Integer:
    case Value::Kind::Real: return QStringLiteral("number");
    case Value::Kind::Text:
    case Value::Kind::Bytes:
    case Value::Kind::Date: return QStringLiteral("string");
    case Value::Kind::List:
    case Value::Kind::Dictionary: return QStringLiteral("table");
    }
    Q_UNREACHABLE();
}

}

PluginCallback::PluginCallback(
    const LuaOptions& options, const QString& key, QString logTag, LuaPluginAPI& api)
    : m_function(options.function(key))
    , m_typeName(m_function ? QStringLiteral("function") : luaTypeName(options.value(key)))
    , m_logTag(std::move(logTag))
    , m_api(api.weak_from_this())
    , m_context(api)
{
}

void PluginCallback::post(
    const Value::List& arguments, const std::function<void(const LuaError&)>& failed) const
{
    if (!m_function) {
        if (isGiven())
            Log::warning(m_logTag, " Invalid callback type: ", m_typeName);
        return;
    }
    const auto api = m_api.lock();
    if (!api)
        return;
    // The callback, arguments and handler are copied, since the caller's may be gone when the
    // queue gets here. The strong `api` keeps the API alive until then.
    api->queue()->post([=, callback = *this] {
        try {
            callback.m_context.run(*api, [&] { callback.m_function->call(arguments); });
        } catch (const LuaError& error) {
            // After the log, the error goes to one place at most: the caller's handler, or people
            // if the API was watched.
            Log::error(callback.m_logTag, " Failed to call callback: ", error);
            if (failed)
                failed(error);
            else if (api->wasWatched())
                api->showFailure(error);
        }
    });
}
