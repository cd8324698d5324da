#include "Core/LuaAPI/PluginCallback.h"

#include "Platform/Base/Log.h"

namespace {

QString luaTypeName(const Value& value)
{
    switch (value.kind()) {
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

PluginCallback::PluginCallback(const LuaOptions& options, const QString& key, QString logTag)
    : m_function(options.function(key))
    , m_typeName(m_function ? QStringLiteral("function") : luaTypeName(options.value(key)))
    , m_logTag(std::move(logTag))
{
}

void PluginCallback::post(
    const Value::List& arguments, const std::function<void(const LuaError&)>& failed) const
{
    if (m_function) {
        m_function->post(arguments, [logTag = m_logTag, failed](const LuaError& error) {
            Log::error(logTag, " Failed to call callback: ", error);
            if (failed)
                failed(error);
        });
    } else if (isGiven()) {
        Log::warning(m_logTag, " Invalid callback type: ", m_typeName);
    }
}
