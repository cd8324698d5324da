#include "Core/Lua/LuaLibraries.h"

#include "Core/Lua/LuaErrorMessages.h"
#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Processes/BrokenPipes.h"
#include "Platform/Base/Queues/GlobalQueue.h"
#include "Platform/Base/Values/Utf8.h"

#include <clocale>
#include <cstdio>
#include <fcntl.h>
#include <luajit-2.1/lua.hpp>
#include <pthread.h>
#include <QRandomGenerator>
#include <stdio_ext.h>
#include <sys/stat.h>
#include <unistd.h>
#include <utility>

namespace {

/// Is less than half of this thread's stack in use?
bool isHalfOfStackFree()
{
    thread_local const auto middle = [] {
        pthread_attr_t attributes;
        void* end = nullptr;
        size_t size = 0;
        pthread_getattr_np(pthread_self(), &attributes);
        pthread_attr_getstack(&attributes, &end, &size);
        pthread_attr_destroy(&attributes);
        return reinterpret_cast<uintptr_t>(end) + size / 2;
    }();
    return reinterpret_cast<uintptr_t>(__builtin_frame_address(0)) > middle;
}

/// Each coroutine has a Lua stack of its own, but they share the thread's.
void limitNestedCoroutines(lua_State* state)
{
    const auto* const code = R"lua(
        local requireStack = ...
        local resume, wrap = coroutine.resume, coroutine.wrap
        function coroutine.resume(...)
            requireStack()
            return resume(...)
        end
        function coroutine.wrap(...)
            local continue = wrap(...)
            return function(...)
                requireStack()
                return continue(...)
            end
        end
    )lua";
    if (luaL_loadstring(state, code) != 0)
        lua_error(state);
    lua_pushcfunction(state, [](lua_State* state) {
        if (!isHalfOfStackFree())
            luaRaise(state, "stack overflow");
        return 0;
    });
    lua_call(state, 1, 0);
}

QByteArray bytesOfText(const QByteArray& text) { return textBytes(textFromUtf8(text)); }
QByteArray textOfBytes(const QByteArray& bytes) { return pathText(bytes).toUtf8(); }

/// Answers its arguments, with each text converted.
template <auto convert> int convertTexts(lua_State* state)
{
    const int count = lua_gettop(state);
    for (int index = 1; index <= count; ++index) {
        if (lua_type(state, index) != LUA_TSTRING)
            continue;
        size_t length = 0;
        const char* const given = lua_tolstring(state, index, &length);
        const auto converted = convert(QByteArray(given, qsizetype(length)));
        lua_pushlstring(state, converted.constData(), size_t(converted.size()));
        lua_replace(state, index);
    }
    return count;
}

/// Names that aren't UTF-8, as old archives leave them, reach plugins as `pathText` writes them.
/// Lua's own functions find these files, too.
void findFilesByPathTexts(lua_State* state)
{
    const auto* const code = R"lua(
        local bytesOfTexts, textsOfBytes = ...
        local type, ipairs = type, ipairs
        local function holdsBytes(...)
            for _, text in ipairs { ... } do
                if type(text) == "string" and text:find("\244\143", 1, true) then return true end
            end
        end
        local function adapt(library, names)
            for name in names:gmatch("%a+") do
                local original = library[name]
                library[name] = function(...)
                    -- As a tail call, so that errors name the plugin's line.
                    if not holdsBytes(...) then return original(...) end
                    return textsOfBytes(original(bytesOfTexts(...)))
                end
            end
        end
        adapt(io, "open lines input output popen")
        adapt(os, "execute remove rename")
    )lua";
    if (luaL_loadstring(state, code) != 0)
        lua_error(state);
    lua_pushcfunction(state, convertTexts<bytesOfText>);
    lua_pushcfunction(state, convertTexts<textOfBytes>);
    lua_call(state, 2, 0);
}

/// The file that a function gets first, as all C code reaches Lua's files.
FILE*& givenFile(lua_State* state)
{
    return *static_cast<FILE**>(luaL_checkudata(state, 1, LUA_FILEHANDLE));
}

bool isPipe(FILE* file)
{
    struct stat facts { };
    return fstat(fileno(file), &facts) == 0 && S_ISFIFO(facts.st_mode);
}

/// Leaves what a plugin has opened to that plugin. Each call of `io.popen`, and the end of the
/// program, flush all files of the process. They would wait for what others read, and hold up the
/// whole application meanwhile.
int useFileAlone(lua_State* state)
{
    if (lua_isuserdata(state, 1)) {
        FILE* const file = givenFile(state);
        // Programs that start meanwhile would keep it open, and the one behind a pipe waiting.
        fcntl(fileno(file), F_SETFD, FD_CLOEXEC);
        // Or a serial port.
        const bool isStream = isPipe(file) || isatty(fileno(file));
        // So there is never anything that others could flush.
        if (isStream && __fwritable(file))
            setvbuf(file, nullptr, _IONBF, 0);
        if (isStream || !__fwritable(file))
            __fsetlocking(file, FSETLOCKING_BYCALLER);
    }
    return lua_gettop(state);
}

/// Many start a program with `io.popen` and leave the pipe. Lua would wait for the program's end as
/// soon as it tidies up.
int collectFile(lua_State* state)
{
    auto*& file = givenFile(state);
    if (file && __fsetlocking(file, FSETLOCKING_QUERY) == FSETLOCKING_BYCALLER && isPipe(file)) {
        GlobalQueue::post([pipe = std::exchange(file, nullptr)] {
            // Nobody has read from it. The program would end as soon as it writes something.
            if (__fbufsize(pipe) == 0) {
                while (fgetc(pipe) != EOF) { }
            }
            pclose(pipe);
        });
        return 0;
    }
    lua_pushvalue(state, lua_upvalueindex(1));
    lua_insert(state, 1);
    lua_call(state, 1, 0);
    return 0;
}

constexpr auto* fileKeeper = "TevoltaFileKeeper";

/// Scripts that end soon leave it to Lua to write and close their files. Plugins stay.
void adaptFilesToPlugins(lua_State* state)
{
    const auto* const code = R"lua(
        local useFileAlone = ...
        local type, pairs, typeOfFile = type, pairs, io.type
        local pcall, getupvalue, collectgarbage = pcall, debug.getupvalue, collectgarbage
        local error = error
        -- Whether each has been opened since the last look.
        local files = setmetatable({ [io.stdout] = false }, { __mode = "k" })
        local paths = setmetatable({}, { __mode = "k" })
        local function keep(path, file, ...)
            if file then files[file], paths[file] = true, path end
            return file, ...
        end
        for _, name in ipairs { "open", "popen" } do
            local original = io[name]
            io[name] = function(path, mode)
                -- As a tail call, so that errors name the plugin's line.
                if type(path) ~= "string" or type(mode or "") ~= "string" then
                    return original(path, mode)
                end
                return keep(path, useFileAlone(original(path, mode)))
            end
        end
        -- These open files by themselves.
        local open, lines = io.open, io.lines
        for name, mode in pairs { input = "r", output = "w" } do
            local original = io[name]
            io[name] = function(path)
                return original(type(path) == "string" and open(path, mode) or path)
            end
        end
        function io.lines(path, ...)
            local isThere, read = pcall(lines, path, ...)
            if not isThere then return lines(path, ...) end
            if path then
                -- LuaJIT keeps it there.
                local _, file = getupvalue(read, 1)
                keep(path, useFileAlone(file))
            end
            return read
        end
        return function()
            local isAnyNew, loss = false, nil
            for file, isNew in pairs(files) do
                if typeOfFile(file) == "file" then
                    local isWritten, reason = file:flush()
                    if not isWritten and paths[file] then loss = paths[file] .. ": " .. reason end
                    isAnyNew = isAnyNew or isNew
                end
                files[file] = false
            end
            -- Closes what nobody uses any more: its disk couldn't be ejected.
            if isAnyNew then collectgarbage() end
            if loss then error("io couldn't write " .. loss, 0) end
        end
    )lua";
    if (luaL_loadstring(state, code) != 0)
        lua_error(state);
    lua_pushcfunction(state, useFileAlone);
    lua_call(state, 1, 1);
    lua_setfield(state, LUA_REGISTRYINDEX, fileKeeper);

    luaL_getmetatable(state, LUA_FILEHANDLE);
    lua_getfield(state, -1, "__gc");
    lua_pushcclosure(state, collectFile, 1);
    lua_setfield(state, -2, "__gc");
    lua_pop(state, 1);
}

/// Where people write "2,75", `file:read("*n")` would read "2.75" as 2. And `os.date` would name
/// days in their language, which servers don't understand.
void writeNumbersAndDatesAsLua()
{
    static const auto formats
        = newlocale(LC_NUMERIC_MASK | LC_TIME_MASK, "C", duplocale(LC_GLOBAL_LOCALE));
    // Of this thread, which runs all of the plugin.
    uselocale(formats);
}

/// LuaJIT begins with the same ones each time, so a draw would end alike after every start.
void seedRandomNumbers(lua_State* state)
{
    lua_getglobal(state, "math");
    lua_getfield(state, -1, "randomseed");
    lua_pushnumber(state, QRandomGenerator::system()->generateDouble());
    lua_call(state, 1, 0);
    lua_pop(state, 1);
}

}

void luaSwitchCompilerOff(lua_State* state)
{
    luaJIT_setmode(state, 0, LUAJIT_MODE_ENGINE | LUAJIT_MODE_OFF);
    luaJIT_setmode(state, 0, LUAJIT_MODE_ENGINE | LUAJIT_MODE_FLUSH);
}

int luaTidyFiles(lua_State* state)
{
    lua_getfield(state, LUA_REGISTRYINDEX, fileKeeper);
    lua_call(state, 0, 0);
    return 0;
}

int luaOpenLibraries(lua_State* state)
{
    luaL_openlibs(state);
    // `io.popen` starts programs, and one of them may end before it has read all.
    surviveBrokenPipes();
    writeNumbersAndDatesAsLua();
    seedRandomNumbers(state);
    luaSwitchCompilerOff(state);
    limitNestedCoroutines(state);
    findFilesByPathTexts(state);
    adaptFilesToPlugins(state);
    // Each of them would let a loop run without a limit.
    for (const auto& [library, function] :
        { std::pair("jit", "on"), std::pair("debug", "sethook") }) {
        lua_getglobal(state, library);
        lua_pushcfunction(state, [](lua_State*) { return 0; });
        lua_setfield(state, -2, function);
    }
    // It would end the whole application.
    lua_getglobal(state, "os");
    lua_pushcfunction(state,
        [](lua_State* state) { return luaL_error(state, "os.exit is not available to plugins"); });
    lua_setfield(state, -2, "exit");
    // The whole application would have other letters then, and couldn't read names in archives. The
    // answer is that of Lua when it can't change them.
    lua_pushcfunction(state, [](lua_State* state) {
        lua_pushnil(state);
        return 1;
    });
    lua_setfield(state, -2, "setlocale");
    return 0;
}
