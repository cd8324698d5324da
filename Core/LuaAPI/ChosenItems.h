#pragma once

#include "Platform/Base/Values/Value.h"

/// What a plugin gets from its user's choice among these items: nil without one, a list where it
/// asked for several, else the item.
inline Value chosenItems(
    const Value::List& items, const std::optional<QList<int>>& positions, bool isMultiple)
{
    if (!positions)
        return {};
    if (!isMultiple)
        return items.value(positions->first());
    Value::List chosen;
    for (const auto position : *positions)
        chosen.append(items.value(position));
    return chosen;
}
