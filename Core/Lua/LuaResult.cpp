/*
 * Builds the answers that functions of the application give to Lua. Each factory starts from an
 * empty result and fills in just its own kind, so a request carries no values and a failure
 * carries exactly two.
 */
#include "Core/Lua/LuaResult.h"

QString luaErrorCodeText(LuaErrorCode code)
{
    switch (code) {
    case LuaErrorCode::InvalidArgument: return "INVALID_ARGUMENT";
    case LuaErrorCode::OperationFailed: return "OPERATION_FAILED";
    case LuaErrorCode::PermissionDenied: return "PERMISSION_DENIED";
    case LuaErrorCode::SystemPermissionNotGranted: return "SYSTEM_PERMISSION_NOT_GRANTED";
    }
    // A new code needs a case above, since getting here is undefined behaviour.
    Q_UNREACHABLE();
}

LuaResult LuaResult::values(Value::List values)
{
    LuaResult result;
    result.m_values = std::move(values);
    return result;
}

LuaResult LuaResult::request(QString operation, Value::Dictionary parameters)
{
    LuaResult result;
    result.m_request = LuaRequest { std::move(operation), std::move(parameters) };
    return result;
}

LuaResult LuaResult::failure(QString message, LuaErrorCode code, std::optional<Value> failureValue)
{
    LuaResult result;
    result.m_isFailure = true;
    result.m_hasOwnFailureValue = failureValue.has_value();
    // The order matters: `withFailureValue` replaces position 0 and leaves the error table at
    // position 1.
    result.m_values = { failureValue.value_or(Value()),
        Value::dictionary({ { "code", luaErrorCodeText(code) }, { "message", message } }) };
    return result;
}

LuaResult LuaResult::withFailureValue(const Value& failureValue) const
{
    auto result = *this;
    // A value given to `failure` stays, even a null one.
    if (m_isFailure && !m_hasOwnFailureValue) {
        result.m_values[0] = failureValue;
        result.m_hasOwnFailureValue = true;
    }
    return result;
}
