#pragma once

#include "Platform/Base/Queues/Outcome.h"
#include "Platform/Base/Values/Value.h"

#include <array>

/// The `code` of the error table that a failing function answers with.
enum class LuaErrorCode {
    InvalidArgument,
    OperationFailed,
    PermissionDenied,
    SystemPermissionNotGranted,
};
inline constexpr std::array allLuaErrorCodes { LuaErrorCode::InvalidArgument,
    LuaErrorCode::OperationFailed, LuaErrorCode::PermissionDenied,
    LuaErrorCode::SystemPermissionNotGranted };
/// "INVALID_ARGUMENT" and so on, as plugins read it.
QString luaErrorCodeText(LuaErrorCode code);

/// Asynchronous work that a coroutine waits for, without holding its plugin's queue.
struct LuaRequest {
    QString operation;
    Value parameters;
};

/// What a function of the application answers to Lua: nothing, values, a request or a failure.
/// Only the kind chosen here counts; data is passed on as data, whatever keys it has.
class LuaResult {
public:
    /// One value; null and an empty optional give one nil.
    template <class T>
    requires std::constructible_from<Value, T> LuaResult(T value)
        : m_values { Value(std::move(value)) }
    {
    }
    template <class T>
    LuaResult(const std::optional<T>& value)
        : m_values { Value::orNull(value) }
    {
    }

    /// No value at all, not even nil.
    static LuaResult nothing() { return {}; }
    static LuaResult values(Value::List values);

    /// Only while `LuaPluginAPI::isInCoroutine()`: suspends the coroutine until the work is done.
    /// `LuaResult::request("sleep", {{"ms", 100}})`
    static LuaResult request(QString operation, Value::Dictionary parameters = {});

    /// The failure value and a table with `code` and `message`. The failure value comes from the
    /// function's row unless it is given here.
    static LuaResult failure(QString message, LuaErrorCode code = LuaErrorCode::OperationFailed,
        std::optional<Value> failureValue = {});

    /// What the work returns; what it throws becomes a failure.
    template <class Work> static LuaResult of(Work&& work)
    {
        try {
            return std::forward<Work>(work)();
        } catch (const std::exception& error) {
            return failure(errorText(error));
        }
    }

    bool isFailure() const { return m_isFailure; }
    const std::optional<LuaRequest>& asyncRequest() const { return m_request; }
    /// What Lua gets, the failure's two values included.
    const Value::List& results() const { return m_values; }

    /// The same result; a failure without a value of its own begins with this one.
    LuaResult withFailureValue(const Value& failureValue) const;

private:
    LuaResult() = default;

    Value::List m_values;
    std::optional<LuaRequest> m_request;
    bool m_isFailure = false;
    bool m_hasOwnFailureValue = false;
};
