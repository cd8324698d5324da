#pragma once

#include <QString>

struct lua_State;

/// Takes the error value from the top of the stack.
QString luaPopErrorMessage(lua_State* state);

/// Raises a message without the position that luaL_error puts before it.
[[noreturn]] void luaRaise(lua_State* state, const char* message);
