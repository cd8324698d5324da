#pragma once

#include "Platform/Base/Values/Value.h"

#include <functional>

struct lua_State;

// The two conversions between Lua and the application. Both can raise Lua errors, so they run
// inside a protected call only.

/// Makes the value that stands for the Lua function at the top of the stack; leaves it there.
using LuaFunctionMarker = std::function<Value(lua_State* state)>;
/// The value that stands for a Lua function.
Value luaFunctionMarker(qint64 reference);

/// The Lua value at a stack index. A value too deep or too large raises an error.
///
/// Text that isn't UTF-8 or has a null character has no counterpart, nor has a table inside itself.
/// Null stands in their place, and `loss` names what was lost.
Value luaValueToObject(lua_State* state, int index, const LuaFunctionMarker& markFunction,
    const char** loss = nullptr);

/// The bytes that one plugin's Lua may take.
inline constexpr qint64 mostLuaBytes = 256 * 1024 * 1024;
/// The entries of all tables in one value, in both directions: what a plugin gets it can also hand
/// back. A test can lower it.
inline int mostLuaEntries = 16'000'000;
/// Lua takes tables up to this many levels inside one another.
inline constexpr size_t mostLuaLevels = 200;
bool isTooDeepForLua(const Value& value);

/// Pushes exactly one Lua value. A dictionary whose `__type` names a handle gets the handle's
/// metatable.
void luaPushObject(lua_State* state, const Value& value);
