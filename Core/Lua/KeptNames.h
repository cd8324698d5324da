#pragma once

/// Begins Lua code of ours that runs beside a script. One that forgets a `local` replaces `type`
/// and the like for everybody.
constexpr auto keptNames
    = "local type, tostring, error, setmetatable, getmetatable, pairs, pcall, string, debug, "
      "collectgarbage = type, tostring, error, setmetatable, getmetatable, pairs, pcall, string, "
      "debug, collectgarbage ";
