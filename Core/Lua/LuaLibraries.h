#pragma once

struct lua_State;

/// Opens the standard library, without what would let code escape the limits of its engine. A
/// function for Lua, since it can raise errors.
int luaOpenLibraries(lua_State* state);

/// Writes what open files have kept in memory, and closes those that nobody uses any more. A
/// function for Lua.
int luaTidyFiles(lua_State* state);

/// The compiler's loops never call the instruction hook. Off alone lets loops run on that are
/// already compiled.
void luaSwitchCompilerOff(lua_State* state);
