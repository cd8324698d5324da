#include "Core/Logging/PluginLogger.h"
#include "Core/Lua/KeptNames.h"
#include "Core/Lua/LuaValues.h"
#include "Core/LuaAPI/LuaAPIRegistry.h"
#include "Core/LuaAPI/LuaPluginAPI.h"
#include "Core/Plugins/Plugin.h"
#include "Core/Plugins/PluginPermissionRegistry.h"
#include "Platform/Base/Log.h"
#include "Platform/Desktop/Windows/AwaitedDialogs.h"

#include <algorithm>

namespace {

/// Makes the table of a closed module, whose every function raises the missing permission.
QString proxyChunk(const QString& path, const QString& permission)
{
    QString chunk = "if app == nil then app = {} end\n";
    for (auto dot = path.indexOf('.', 4); dot > 0; dot = path.indexOf('.', dot + 1))
        chunk += QString("if type(%1) ~= 'table' then %1 = {} end\n").arg(path.first(dot));
    return chunk
        + QString(R"lua(
            local function refuse() error("%1%2", 0) end
            %3 = setmetatable({}, { __index = function() return refuse end, __call = refuse })
        )lua")
              .arg(LuaPluginAPI::permissionDeniedPrefix, permission, path);
}

/// Names a function that the module doesn't have when plugin code asks for it.
QString guardChunk(const QString& path)
{
    return QString(R"lua(
        local mod = %1
        if type(mod) == "table" and getmetatable(mod) == nil then
            setmetatable(mod, { __index = function(_, key)
                error("app function '%1." .. tostring(key) .. "' does not exist (engine v%2)."
                    .. " Use app.api.available() to check.", 2)
            end })
        end
    )lua")
        .arg(path, LuaAPIRegistry::engineVersion());
}

/// Tells plugin code of a missing colon: `timer.stop()` would fail in our own lines, and
/// `panel.isCancelled()` would answer that the panel has gone.
const auto methodGuardChunk = QStringLiteral(R"lua(
    for global, metatable in pairs(_G) do
        if tostring(global):find("^__%a+MT$") then
            for name, method in pairs(metatable.__index) do
                metatable.__index[name] = function(self, ...)
                    if type(self) ~= "table" or not self.__type then
                        error("'" .. name .. "' needs a colon before it, not a dot", 2)
                    end
                    return method(self, ...)
                end
            end
        end
    end
)lua");

/// `{ "a", nil, "c" }` arrives as a table with numbers as keys, for which functions have no use.
bool isListWithGap(const Value& value)
{
    const auto keys = value.dictionary().value_or(Value::Dictionary()).keys();
    return !keys.isEmpty() && std::ranges::all_of(keys, [](const Value& key) {
        return key.kind() == Value::Kind::Integer;
    });
}

bool haveListWithGap(const Value::List& values)
{
    return std::ranges::any_of(values, [](const Value& value) {
        const auto options = value.dictionary().value_or(Value::Dictionary()).values();
        return isListWithGap(value) || std::ranges::any_of(options, isListWithGap);
    });
}

/// `app.timer:start(5, tick)` passes the module before the rest.
bool isCalledWithColon(const LuaArguments& arguments, const QString& function)
{
    return arguments.haveFunctions()
        && !arguments.values().value(0)[function]["__lua_function_ref"].isNull();
}

/// `"800"` from a form and 800 look the same to their author, and so do one file and the selection.
QString unused(const Value& argument)
{
    if (argument.text())
        return "the text that";
    if (argument.list())
        return "the list that";
    if (!argument["__lua_function_ref"].isNull())
        return "the function that";
    return argument.number() ? "the number that" : "what";
}

bool asksPeople(const LuaAPIModule& module)
{
    return module.path == "app.dialog" || module.path == "app.chooser";
}

/// Few scripts look at the answer of a call that shows or stores something. When it fails, nothing
/// happens, and its author looks into the plugin's log.
bool failsInSilence(const LuaAPIModule& module, const LuaAPIFunc& function)
{
    static const QStringList others { "app.hotkey", "app.notification", "app.progress",
        "app.statusbar", "app.timer", "app.watcher", "app.webview" };
    return function.failureValue == Value(false) || asksPeople(module)
        || others.contains(module.path);
}

/// The same for the methods of handles. Those that end something fail only when it has ended.
bool failsInSilence(const QString& method, const LuaAPIFunc& function)
{
    static const QStringList endings { "close", "delete", "release", "stop", "unbind" };
    return function.failureValue == Value(false) && !endings.contains(method);
}

}

void LuaPluginAPI::registerAllAPIs()
{
    registerModules();
    // Last, since the set-ups of the modules read and fill the tables.
    injectModuleGuards();
    if (!m_gatedModules.isEmpty())
        Log::debug("[LuaPluginAPI] ", m_gatedModules.size(), " modules gated for plugin");
}

bool LuaPluginAPI::isGated(const LuaAPIModule& module) const
{
    return module.permission && m_gatedModules.contains(module.gatingPath.value_or(module.path));
}

bool LuaPluginAPI::hasOpenFunction(const QString& name) const
{
    return std::ranges::any_of(LuaAPIRegistry::modules(), [&](const LuaAPIModule& module) {
        return !isGated(module)
            && std::ranges::any_of(module.functions, [&](const LuaAPIFunc& function) {
                   return name == module.path + '.' + function.name;
               });
    });
}

void LuaPluginAPI::registerModules()
{
    for (const auto& module : LuaAPIRegistry::modules()) {
        if (isGated(module))
            continue;
        std::map<QString, LuaEngine::HostFunction> functions;
        for (const auto& function : module.functions)
            functions[function.name] = hostFunction(function, &module);
        m_engine->registerTable(module.path, functions);
        m_modulePermission = module.permission;
        if (module.setup)
            module.setup(*this);
    }
    m_modulePermission.reset();
    registerErrorsTable();
}

LuaEngine::HostFunction LuaPluginAPI::hostFunction(
    const LuaAPIFunc& function, const LuaAPIModule* module)
{
    // Methods of handles are hidden functions, such as "__statusbar_setMenu".
    const auto name = module ? module->path + '.' + function.name : function.name.section('_', -1);
    return [this, function, module, name](const LuaArguments& arguments) -> LuaResult {
        if (m_engine->isTimeUp())
            return cutShort();
        if (module && module->permission) {
            if (auto refusal = checkModuleAccess(*module->permission, module->systemCapability))
                return *refusal;
        }
        // Code that asks until it gets an answer would open window after window.
        if (module && m_dialogs->areUnwanted() && asksPeople(*module))
            return cutShort();
        QString refusal = arguments.loss();
        if (!function.takesFunctions && arguments.haveFunctions())
            refusal = "Functions can't be stored or sent";
        auto result = LuaResult::of([&] {
            if (!refusal.isEmpty())
                throw AppError("LuaPluginAPI", 2, refusal);
            auto result = function.handler(*this, arguments);
            if (std::ranges::any_of(result.results(), isTooDeepForLua))
                throw AppError("LuaPluginAPI", 1,
                    QString("value is nested more than %1 levels").arg(mostLuaLevels));
            return result;
        });
        if (m_engine->endsWithThisCall())
            return cutShort();
        if (result.isFailure()) {
            // What people need to know, not that a text is missing.
            if (const auto reason = arguments.handedOnFailure())
                result = LuaResult::failure(*reason);
            m_failure = result.results().value(1)["message"].text().value_or(QString());
            const auto line = m_engine->callingLine();
            m_failureOrigin = line.isEmpty() ? name : line + ": " + name;
            const auto reason = m_failureOrigin + ": " + withoutPrivateParts(m_failure);
            const bool isSilent
                = module ? failsInSilence(*module, function) : failsInSilence(name, function);
            if (!refusal.isEmpty() || isSilent)
                noteOnce(reason);
            else
                Log::debug("[", pluginId(), "] ", reason);
        } else { // One that fails may have ended before it came to them.
            noteUnreadOptions(name, arguments.unreadOptions());
        }
        if (module && isCalledWithColon(arguments, function.name)) {
            noteOnce(name + " needs a dot before it, not a colon");
        } else if (result.isFailure() && haveListWithGap(arguments.values())) {
            noteOnce(name + ": A list must have no nil in it");
        } else {
            // The first one of methods is the handle.
            for (const auto position : arguments.unusedPositions(!result.isFailure()))
                noteOnce(name + " doesn't use " + unused(arguments.values()[position])
                    + " it gets as argument " + QString::number(module ? position + 1 : position));
        }
        return result.withFailureValue(function.failureValue);
    };
}

LuaResult LuaPluginAPI::cutShort()
{
    m_wasCutShort = true;
    m_engine->endScript();
    return Value();
}

void LuaPluginAPI::noteUnreadOptions(const QString& function, const QMap<QString, bool>& options)
{
    for (auto option = options.begin(); option != options.end(); ++option) {
        const auto* isOfNoUse
            = option.value() ? " can't use the value of the option “" : " doesn't use the option “";
        noteOnce(function + isOfNoUse + option.key() + "”");
    }
}

void LuaPluginAPI::noteOnce(const QString& note)
{
    if (!m_currentPlugin || m_notes.contains(note))
        return;
    m_notes.insert(note);
    PluginLogger::shared().warning(m_currentPlugin->id, note);
}

void LuaPluginAPI::registerHiddenFunctions(const QList<LuaAPIFunc>& functions, const QString& table)
{
    for (const auto& function : functions) {
        if (table.isEmpty())
            m_engine->registerFunction(function.name, hostFunction(function, nullptr));
        else
            m_engine->registerTable(table, { { function.name, hostFunction(function, nullptr) } });
    }
}

void LuaPluginAPI::injectModuleGuards()
{
    // Sorted, so that a table comes before those inside it.
    std::map<QString, QString> chunks { { "handles", methodGuardChunk } };
    for (const auto& path : m_gatedModules) {
        const auto permission = PluginPermissionRegistry::permissionForModule(path);
        // Some permissions open no module of their own.
        if (path.startsWith("app."))
            chunks[path] = proxyChunk(path, permission ? permission->name : path);
    }
    const auto& modules = LuaAPIRegistry::modules();
    for (const auto& module : modules) {
        const bool isOpen = std::ranges::any_of(modules, [&](const LuaAPIModule& other) {
            return other.path == module.path && !isGated(other);
        });
        if (!isOpen)
            chunks.try_emplace(module.path, proxyChunk(module.path, *module.permission));
        else if (!isGated(module))
            chunks[module.path] = guardChunk(module.path);
        else { // Its functions share a table with those of an open one.
            for (const auto& function : module.functions) {
                const auto path = module.path + '.' + function.name;
                chunks.try_emplace(path, proxyChunk(path, *module.permission));
            }
        }
    }
    for (const auto& [path, chunk] : chunks) {
        try {
            m_engine->execute(keptNames + chunk);
        } catch (const LuaError& error) {
            Log::error("[LuaPluginAPI] Failed to inject module guard for ", path, ": ", error);
        }
    }
}
