#pragma once

#include "Platform/Base/AppError.h"
#include "Platform/Base/Values/Value.h"

/// The names of the modifiers that a plugin wants to be held; none when it names none. Throws for
/// "cmd" in place of `{ "cmd" }`, since the key alone would be another one.
inline QStringList heldKeys(const Value& names)
{
    if (names.isNull() || names == Value::Dictionary())
        return {};
    const auto texts = names.textList();
    if (!texts)
        throw AppError("LuaPluginAPI", 1, "Modifiers must be a table of names");
    return *texts;
}
