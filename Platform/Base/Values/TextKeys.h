#pragma once

#include "Platform/Base/Values/Value.h"

#include <algorithm>

/// Is it a dictionary, and are all of its keys texts?
inline bool hasTextKeysOnly(const Value& value)
{
    const auto table = value.dictionary();
    return table && std::ranges::all_of(table->keys(), [](const Value& key) {
        return key.kind() == Value::Kind::Text;
    });
}
