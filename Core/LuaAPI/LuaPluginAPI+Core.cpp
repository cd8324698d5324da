#include "Core/Logging/PluginLogger.h"
#include "Core/Lua/KeptNames.h"
#include "Core/LuaAPI/LuaAPIModules.h"
#include "Core/LuaAPI/LuaAPIRegistry.h"
#include "Core/LuaAPI/LuaPluginAPI.h"
#include "Core/LuaAPI/TextForm.h"
#include "Core/Plugins/Plugin.h"
#include "Core/Plugins/PluginMetadata.h"
#include "Platform/Base/Log.h"

namespace {

// app.api

LuaResult version(LuaPluginAPI&, const LuaArguments&) { return LuaAPIRegistry::engineVersion(); }

LuaResult available(LuaPluginAPI& api, const LuaArguments& arguments)
{
    return api.hasOpenFunction(arguments.text(0).value_or(QString()));
}

LuaResult since(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto& index = LuaAPIRegistry::functionIndex();
    const auto found = index.find(arguments.text(0).value_or(QString()));
    return found == index.end() ? Value() : Value(*found);
}

// app.plugin

LuaResult pluginId(LuaPluginAPI& api, const LuaArguments&)
{
    return api.currentPlugin() ? Value(api.currentPlugin()->id) : Value();
}

LuaResult installPath(LuaPluginAPI& api, const LuaArguments&)
{
    return api.currentPlugin() ? Value(api.currentPlugin()->installPath) : Value();
}

/// Answers a field of the manifest.
template <auto field> LuaResult manifest(LuaPluginAPI& api, const LuaArguments&)
{
    const auto* metadata = api.cachedPluginMetadata();
    if (!metadata)
        return nullptr;
    const std::optional<QString> text = metadata->*field;
    return text ? LuaResult(api.translated(*text)) : nullptr;
}

LuaResult metadata(LuaPluginAPI& api, const LuaArguments&)
{
    const auto* metadata = api.cachedPluginMetadata();
    if (!metadata)
        return nullptr;
    return Value::dictionary({
        { "id", metadata->id },
        { "name", api.translated(metadata->name) },
        { "version", metadata->version },
        { "author", api.translated(metadata->author.value_or("")) },
        { "description", api.translated(metadata->description.value_or("")) },
    });
}

// app.log

QString loggedId(const LuaPluginAPI& api)
{
    return api.currentPlugin() ? api.currentPlugin()->id : "unknown";
}

template <auto write> LuaResult log(LuaPluginAPI& api, const LuaArguments& arguments)
{
    if (arguments.count() == 0)
        return LuaResult::nothing();
    // Authors also look at numbers and tables.
    const auto& message = arguments.value(0);
    auto text = textFormInWords(message);
    // JSON writes the paths in them as "\/home\/lina".
    if (!message.text())
        text.replace("\\/", "/");
    (PluginLogger::shared().*write)(loggedId(api), text);
    return LuaResult::nothing();
}

LuaResult logPath(LuaPluginAPI& api, const LuaArguments&)
{
    return PluginLogger::shared().logFilePath(loggedId(api));
}

LuaResult readLog(LuaPluginAPI& api, const LuaArguments& arguments)
{
    return PluginLogger::shared().readLog(loggedId(api), arguments.integer(0).value_or(100));
}

LuaResult clearLog(LuaPluginAPI& api, const LuaArguments&)
{
    PluginLogger::shared().clearLog(loggedId(api));
    return LuaResult::nothing();
}

}

const LuaAPIModule& apiModule()
{
    static const LuaAPIModule module {
        .path = "app.api",
        .functions = {
            { .name = "version", .handler = version },
            { .name = "available", .handler = available },
            { .name = "since", .handler = since },
        },
    };
    return module;
}

const LuaAPIModule& pluginModule()
{
    static const LuaAPIModule module {
        .path = "app.plugin",
        .functions = {
            { .name = "id", .handler = pluginId },
            { .name = "name", .handler = manifest<&PluginMetadata::name> },
            { .name = "version", .handler = manifest<&PluginMetadata::version> },
            { .name = "author", .handler = manifest<&PluginMetadata::author> },
            { .name = "description", .handler = manifest<&PluginMetadata::description> },
            { .name = "installPath", .handler = installPath },
            { .name = "metadata", .handler = metadata },
        },
    };
    return module;
}

const LuaAPIModule& logModule()
{
    static const LuaAPIModule module {
        .path = "app.log",
        .functions = {
            { .name = "verbose", .handler = log<&PluginLogger::verbose> },
            { .name = "debug", .handler = log<&PluginLogger::debug> },
            { .name = "info", .handler = log<&PluginLogger::info> },
            { .name = "warning", .handler = log<&PluginLogger::warning> },
            { .name = "warn", .handler = log<&PluginLogger::warning> },
            { .name = "error", .handler = log<&PluginLogger::error> },
            { .name = "getPath", .handler = logPath },
            { .name = "read", .handler = readLog },
            { .name = "clear", .handler = clearLog },
        },
    };
    return module;
}

void LuaPluginAPI::registerErrorsTable()
{
    QStringList codes;
    for (const auto code : allLuaErrorCodes)
        codes.append(QString("%1 = \"%1\"").arg(luaErrorCodeText(code)));
    try {
        m_engine->execute(keptNames
            + QString(R"lua(
            if app == nil then app = {} end
            app.errors = setmetatable({ %1 }, {
                __newindex = function(_, key)
                    error("app.errors is read-only (key: " .. tostring(key) .. ")", 2)
                end,
                __metatable = "locked",
    })
        )lua")
                  .arg(codes.join(", ")));
    } catch (const LuaError& error) {
        Log::error("[LuaPluginAPI] Failed to register app.errors: ", error);
    }
}
