/*
 * Builds the errors of plugin code through one named function for each reason, and puts them into
 * words only when text() is called.
 */
#include "Core/Lua/LuaError.h"

LuaError::LuaError(Reason reason, QString detail, QString pluginId)
    : AppError("LuaError", reason)
    , reason(reason)
    , detail(std::move(detail))
    , pluginId(std::move(pluginId))
{
}

LuaError LuaError::executionFailed(QString message)
{
    return LuaError(ExecutionFailed, std::move(message));
}

LuaError LuaError::memoryFull(QString message) { return LuaError(MemoryFull, std::move(message)); }

LuaError LuaError::tookTooLong(QString message)
{
    return LuaError(TookTooLong, std::move(message));
}

// The arguments change places here, as the permission is the `detail`: "a" and "net" give "Plugin
// 'a' missing permission: net".
LuaError LuaError::permissionDenied(QString pluginId, QString permission)
{
    return LuaError(PermissionDenied, std::move(permission), std::move(pluginId));
}

LuaError LuaError::functionNotFound(QString function)
{
    return LuaError(FunctionNotFound, std::move(function));
}

LuaError LuaError::invalidReturnValue() { return LuaError(InvalidReturnValue, {}); }

QString LuaError::text() const
{
    switch (reason) {
    case ExecutionFailed:
    case MemoryFull:
    case TookTooLong: return detail;
    case PermissionDenied: return "Plugin '" + pluginId + "' missing permission: " + detail;
    case FunctionNotFound: return "Function '" + detail + "' not found";
    case InvalidReturnValue: return "Invalid return value from Lua";
    }
    // Getting here is undefined behaviour, so a new reason needs a case above. `reason` is public
    // and must keep holding one of the enum's values.
    Q_UNREACHABLE();
}
