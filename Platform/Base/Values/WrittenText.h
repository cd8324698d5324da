#pragma once

#include "Platform/Base/Values/Value.h"

/// A text, or a number as people write it. That of 0/0 is "nan": its window tells more than none.
inline std::optional<QString> writtenText(const Value& value)
{
    if (const auto whole = value.wholeNumber())
        return QString::number(*whole);
    // With more digits 0.1 + 0.2 would be 0.30000000000000004.
    constexpr int digits = 14;
    const auto number = value.number();
    return number ? QString::number(*number, 'g', digits) : value.text();
}

/// Nothing unless it is a list of those.
inline std::optional<QStringList> writtenTexts(const Value& value)
{
    const auto list = value.list();
    if (!list)
        return std::nullopt;
    QStringList texts;
    for (const auto& item : *list) {
        const auto text = writtenText(item);
        if (!text)
            return std::nullopt;
        texts.append(*text);
    }
    return texts;
}
