#pragma once

#include "Core/Lua/LuaArguments.h"
#include "Core/Lua/LuaResult.h"
#include "Core/LuaAPI/SystemCapability.h"

class LuaPluginAPI;

/// Translates: arguments in, one call of an ordinary class, a value or a failure out. What it
/// throws reaches Lua as a failure.
class LuaHandler {
public:
    using Function = LuaResult (*)(LuaPluginAPI& api, const LuaArguments& arguments);

    LuaHandler() = default;
    // Apart from the other one, so that a handler may have the name of a system call.
    LuaHandler(Function function)
        : m_function(function)
    {
    }
    template <class Work>
    requires std::is_invocable_r_v<LuaResult, Work, LuaPluginAPI&, const LuaArguments&> LuaHandler(
        Work work)
        : m_function(std::move(work))
    {
    }

    LuaResult operator()(LuaPluginAPI& api, const LuaArguments& arguments) const
    {
        return m_function(api, arguments);
    }

private:
    std::function<LuaResult(LuaPluginAPI&, const LuaArguments&)> m_function;
};

/// One function that plugins can call.
///
/// `{ .name = "chmod", .handler = chmod, .failureValue = false }`
struct LuaAPIFunc {
    QString name;
    /// The version of the API that brought it.
    QString since = QStringLiteral("1.0.0");
    LuaHandler handler;
    /// The first of the two values that a failure gives.
    Value failureValue = {};
    /// Whoever stores or sends what it gets would keep a table without a meaning for a function.
    bool takesFunctions = true;
};

/// One table of functions, such as `app.file`. Two modules may fill the same table.
struct LuaAPIModule {
    QString path;
    /// What a plugin has to declare, and the user may have to allow; none = always open.
    std::optional<QString> permission = {};
    /// The name under which the module is closed, when it isn't the path.
    std::optional<QString> gatingPath = {};
    std::optional<SystemCapability> systemCapability = {};
    QList<LuaAPIFunc> functions = {};
    /// Runs once for each plugin after the functions are in place: hidden functions, metatables,
    /// clean-up handlers. The plugin's record isn't known yet.
    std::function<void(LuaPluginAPI& api)> setup = {};
};
