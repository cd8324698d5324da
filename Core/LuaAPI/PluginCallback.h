#pragma once

#include "Core/Lua/LuaArguments.h"
#include "Core/LuaAPI/KeptContext.h"

class LuaPluginAPI;

/// What a plugin has given as a callback in a table of options. Anything but a function is never
/// called; the log tells what it was.
class PluginCallback {
public:
    /// `logTag` begins the module's log lines, such as "[LuaPluginAPI+Progress]".
    PluginCallback(
        const LuaOptions& options, const QString& key, QString logTag, LuaPluginAPI& api);

    /// Did the plugin give anything at all?
    bool isGiven() const { return !m_typeName.isEmpty(); }
    /// People wait in this form for what it does and begins.
    void setLoadedForm(const QString& formId) { m_context.setLoadedForm(formId); }
    /// From any thread: calls it when the plugin's queue is free. What fails is logged, and told to
    /// whoever wants to know, or else to people who have answered it or seen its panel.
    void post(const Value::List& arguments = {},
        const std::function<void(const LuaError&)>& failed = {}) const;

private:
    std::optional<LuaFunction> m_function;
    /// As Lua names it; empty when nothing was given.
    QString m_typeName;
    QString m_logTag;
    std::weak_ptr<LuaPluginAPI> m_api;
    KeptContext m_context;
};
