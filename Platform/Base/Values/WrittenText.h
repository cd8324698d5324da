#pragma once

#include "Platform/Base/Values/RealText.h"
#include "Platform/Base/Values/Value.h"

/// A text, or a finite number as people write it.
inline std::optional<QString> writtenText(const Value& value)
{
    if (const auto whole = value.wholeNumber())
        return QString::number(*whole);
    const auto number = value.number();
    return number && std::isfinite(*number) ? realText(*number) : value.text();
}
