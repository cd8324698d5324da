#pragma once

#include "Platform/Base/Values/Value.h"

/// true, false, 1 or 0, as plugins and their files write it.
inline std::optional<bool> flagOf(const Value& value)
{
    const auto number = value.wholeNumber();
    return number == 0 || number == 1 ? std::optional(*number == 1) : value.boolean();
}
