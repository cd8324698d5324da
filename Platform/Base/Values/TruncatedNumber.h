#pragma once

#include "Platform/Base/Values/Value.h"

#include <cmath>

/// The number without its fraction. Nothing for any other value, and for what no integer holds.
inline std::optional<qint64> truncatedNumber(const Value& value)
{
    if (value.kind() != Value::Kind::Real)
        return value.integer();
    return Value(std::trunc(*value.number())).wholeNumber();
}
