#pragma once

#include "Core/Lua/LuaArguments.h"
#include "Core/Lua/LuaResult.h"
#include "Core/Lua/SystemCapability.h"

class LuaPluginAPI;

/// One function that plugins can call.
///
/// `{ .name = "chmod", .handler = chmod, .failureValue = false }`
struct LuaAPIFunc {
    /// Translates: arguments in, one call of an ordinary class, a value or a failure out. What it
    /// throws reaches Lua as a failure.
    using Handler = std::function<LuaResult(LuaPluginAPI& api, const LuaArguments& arguments)>;

    QString name;
    /// The version of the API that brought it.
    QString since = QStringLiteral("1.0.0");
    Handler handler;
    /// The first of the two values that a failure gives.
    Value failureValue = {};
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
