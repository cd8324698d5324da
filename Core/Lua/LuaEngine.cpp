#include "Core/Lua/LuaEngine.h"

#include "Core/Lua/LuaErrorMessages.h"
#include "Core/Lua/LuaLibraries.h"
#include "Core/Lua/LuaValues.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Values/TruncatedNumber.h"

#include <algorithm>
#include <luajit-2.1/lua.hpp>
#include <malloc.h>
#include <QScopeGuard>

namespace {

constexpr int instructionLimit = 10'000'000;
constexpr auto* instructionLimitExceeded = "Script exceeded instruction limit";
// Even a protected call takes some memory.
constexpr quint64 reserveForCollecting = 1024 * 1024;
/// So much takes long enough that nobody notices the tidying.
constexpr quint64 muchMemory = 32 * 1024 * 1024;
// Callbacks of string.gsub nest on the stack of the thread, and LuaJIT doesn't count them: endless
// recursion has to meet the end of Lua's own stack first. One of those takes up to half of this.
constexpr size_t stackSize = 256 * 1024 * 1024;

/// An error handler runs inside the hook that has raised, where Lua calls no hook: it could go on
/// for ever. Lua counts again after a coroutine has failed.
void leaveHook(lua_State* state)
{
    lua_State* thread = lua_newthread(state);
    lua_pushcfunction(thread, lua_error);
    lua_pushnil(thread);
    lua_resume(thread, 1);
    lua_pop(state, 1);
}

}

std::shared_ptr<SerialQueue> LuaEngine::makeQueue(const QString& label)
{
    return std::make_shared<SerialQueue>(label, stackSize);
}

LuaEngine::LuaEngine(std::shared_ptr<SerialQueue> queue)
    : m_queue(std::move(queue))
{
    open();
}

LuaEngine::~LuaEngine() { close(); }

void LuaEngine::open()
{
    m_state = lua_newstate(luaEngineAlloc, this);
    if (!m_state)
        qFatal("No memory for a Lua state");
    lua_atpanic(m_state, luaPanicHandler);
    if (lua_cpcall(m_state, luaOpenLibraries, nullptr) != 0)
        qFatal("No memory for the Lua libraries");
}

void LuaEngine::close()
{
    // The plugin's finalizers run now, and may call the application.
    m_isClosing = true;
    lua_close(std::exchange(m_state, nullptr));
    m_isClosing = false;
}

void LuaEngine::reset()
{
    close();
    m_hostFunctions.clear();
    m_functions.clear();
    m_coroutines.clear();
    m_releasedAnchors.clear();
    m_bytesInUse = 0;
    open();
}

void* LuaEngine::luaEngineAlloc(void* engine, void* block, size_t oldSize, size_t newSize)
{
    auto& owner = *static_cast<LuaEngine*>(engine);
    auto& bytesInUse = owner.m_bytesInUse;
    const auto others = bytesInUse - std::min<quint64>(bytesInUse, oldSize);
    if (newSize == 0) {
        bytesInUse = others;
        free(block);
        return nullptr;
    }
    const auto limit = mostLuaBytes + (owner.m_isCollecting ? reserveForCollecting : 0);
    if (newSize > limit || others + newSize > limit) {
        owner.m_isFull = true;
        return nullptr;
    }
    void* resized = realloc(block, newSize);
    if (resized) {
        bytesInUse = others + newSize;
        owner.m_mostBytesInUse = std::max(owner.m_mostBytesInUse, bytesInUse);
    }
    return resized;
}

LuaEngine& LuaEngine::engineOf(lua_State* state)
{
    void* owner = nullptr;
    lua_getallocf(state, &owner);
    return *static_cast<LuaEngine*>(owner);
}

int LuaEngine::luaPanicHandler(lua_State* state)
{
    const char* message = lua_tostring(state, -1);
    Log::error("[LuaEngine] FATAL PANIC: ", message ? message : "unknown error");
    return 0;
}

void LuaEngine::luaInstructionLimitHook(lua_State* state, lua_Debug*)
{
    // The next instruction of whoever catches the error raises it again.
    lua_sethook(state, luaInstructionLimitHook, LUA_MASKCOUNT, 1);
    leaveHook(state);
    if (engineOf(state).m_isScriptEnded)
        luaL_error(state, "The plugin was unloaded meanwhile");
    // The line that runs. Lua would name the one that has called its function.
    luaL_where(state, 0);
    lua_pushfstring(state, "%s (%d instructions)", instructionLimitExceeded, instructionLimit);
    lua_concat(state, 2);
    lua_error(state);
}

void LuaEngine::endScript()
{
    m_isScriptEnded = true;
    lua_sethook(m_state, luaInstructionLimitHook, LUA_MASKCOUNT, 1);
}

int LuaEngine::runEntry(lua_State* state)
{
    const auto& work = *static_cast<const Work*>(lua_touserdata(state, 1));
    lua_settop(state, 0);
    auto& engine = engineOf(state);
    if (!engine.m_caller)
        luaSwitchCompilerOff(state);
    engine.dropReleased(state);
    work(state);
    return 0;
}

void LuaEngine::collectGarbage()
{
    m_isCollecting = true;
    const auto collect = [](lua_State* state) {
        lua_gc(state, LUA_GCCOLLECT, 0);
        return 0;
    };
    // Protected, since a finalizer can raise.
    if (lua_cpcall(m_state, collect, nullptr) != 0)
        lua_pop(m_state, 1);
    m_isCollecting = false;
    m_isFull = false;
}

void LuaEngine::enter(const Work& work)
{
    // Inside a call from Lua, its own thread goes on; any other is suspended.
    lua_State* state = m_caller ? m_caller : m_state;
    // What a function of the application runs is part of the code that has called it.
    if (!m_caller) {
        if (isLockedOut())
            throw LuaError::executionFailed("The plugin was loaded anew meanwhile");
        m_isScriptEnded = false;
        m_lastEntry = std::chrono::steady_clock::now();
        lua_sethook(state, luaInstructionLimitHook, LUA_MASKCOUNT, instructionLimit);
        m_undos.clear();
        m_mostBytesInUse = m_bytesInUse;
    }
    const auto bytesBefore = m_bytesInUse;
    const int status = lua_cpcall(state, runEntry, const_cast<Work*>(&work));
    if (!m_caller) {
        lua_sethook(state, nullptr, 0, 0);
        if (lua_cpcall(state, luaTidyFiles, nullptr) != 0) {
            const auto reason = luaPopErrorMessage(state);
            if (tidyingFailed)
                tidyingFailed(reason);
        }
    }
    const auto makeRoom = qScopeGuard([&] {
        if (m_caller)
            return;
        const bool hasTakenMuch = m_mostBytesInUse > bytesBefore + muchMemory;
        // Code that has caught the error leaves no memory to the next, either.
        if (m_isFull || hasTakenMuch)
            collectGarbage();
        // The program runs for days, and would keep what lies between other blocks.
        if (hasTakenMuch)
            malloc_trim(0);
    });

    if (status == 0)
        return;
    if (!m_caller) {
        for (const auto& undo : std::exchange(m_undos, {}))
            undo();
    }
    const auto message = luaPopErrorMessage(state);
    const QString notEnoughMemory = "not enough memory";
    // A coroutine hands the error on as an ordinary one.
    if (status == LUA_ERRMEM || message == notEnoughMemory)
        throw LuaError::memoryFull(notEnoughMemory);
    if (message.contains(instructionLimitExceeded))
        throw LuaError::tookTooLong(message);
    throw LuaError::executionFailed(message);
}

Value LuaEngine::read(lua_State* state, int index, const char** loss)
{
    // Nobody calls functions in results, so none is kept.
    const auto name = [this](lua_State*) { return luaFunctionMarker(++m_lastReference); };
    return luaValueToObject(state, index, name, loss);
}

Value LuaEngine::execute(const QString& source)
{
    const auto text = source.toUtf8();
    if (text.isEmpty() || text.front() == 0)
        throw LuaError::executionFailed("Empty script");
    Value result;
    enter([&](lua_State* state) {
        if (luaL_loadstring(state, text.constData()) != 0)
            lua_error(state);
        lua_call(state, 0, LUA_MULTRET);
        if (lua_gettop(state) > 0)
            result = read(state, -1);
    });
    return result;
}

Value LuaEngine::executeFile(const QString& path)
{
    const auto source = Files::contents(path);
    if (!source.isValidUtf8())
        throw FileError(FileError::ReadUnknown, 0, path);
    return execute(QString::fromUtf8(source));
}

Value LuaEngine::require(const QString& module) { return call("require", { module }); }

Value LuaEngine::call(const QString& function, const Value::List& arguments)
{
    const auto name = function.toUtf8();
    Value result;
    bool isFunction = true;
    enter([&](lua_State* state) {
        lua_getfield(state, LUA_GLOBALSINDEX, name.constData());
        isFunction = lua_isfunction(state, -1);
        if (!isFunction)
            return;
        for (const auto& argument : arguments)
            luaPushObject(state, argument);
        lua_call(state, int(arguments.size()), 1);
        result = read(state, -1);
    });
    if (!isFunction)
        throw LuaError::executionFailed("Function '" + function + "' not found");
    return result;
}

Value LuaEngine::callFunction(qint64 reference, const Value::List& arguments)
{
    const auto function = m_functions.find(reference);
    if (function == m_functions.end())
        throw LuaError::executionFailed("Invalid function reference");
    Value result;
    try {
        enter([&, anchor = function->second](lua_State* state) {
            lua_rawgeti(state, LUA_REGISTRYINDEX, anchor);
            for (const auto& argument : arguments)
                luaPushObject(state, argument);
            lua_call(state, int(arguments.size()), 1);
            result = read(state, -1);
        });
    } catch (const LuaError& error) {
        if (callbackFailed)
            callbackFailed(error);
        throw;
    }
    return result;
}

Value LuaEngine::getGlobal(const QString& name)
{
    Value result;
    enter([&](lua_State* state) {
        lua_getfield(state, LUA_GLOBALSINDEX, name.toUtf8().constData());
        result = read(state, -1);
    });
    return result;
}

void LuaEngine::setGlobal(const QString& name, const Value& value)
{
    enter([&](lua_State* state) {
        luaPushObject(state, value);
        lua_setfield(state, LUA_GLOBALSINDEX, name.toUtf8().constData());
    });
}

std::optional<QString> LuaEngine::getString(const QString& name) { return getGlobal(name).text(); }

std::optional<qint64> LuaEngine::getInt(const QString& name)
{
    return truncatedNumber(Value::orNull(getDouble(name)));
}

std::optional<double> LuaEngine::getDouble(const QString& name)
{
    const auto value = getGlobal(name);
    const auto boolean = value.boolean();
    return boolean ? std::optional<double>(*boolean) : value.number();
}

std::optional<bool> LuaEngine::getBool(const QString& name)
{
    const auto number = getDouble(name);
    return number ? std::optional(*number != 0) : std::nullopt;
}

std::optional<Value::List> LuaEngine::getArray(const QString& name)
{
    return getGlobal(name).list();
}

std::optional<Value::Dictionary> LuaEngine::getDictionary(const QString& name)
{
    return getGlobal(name).dictionary();
}

void LuaEngine::pushHostFunction(lua_State* state, HostFunction function)
{
    m_hostFunctions.push_back(std::move(function));
    lua_pushinteger(state, std::ssize(m_hostFunctions) - 1);
    lua_pushcclosure(state, luaBlockTrampoline, 1);
}

void LuaEngine::registerFunction(const QString& name, HostFunction function)
{
    enter([&](lua_State* state) {
        pushHostFunction(state, std::move(function));
        lua_setfield(state, LUA_GLOBALSINDEX, name.toUtf8().constData());
    });
}

void LuaEngine::registerTable(const QString& path, const std::map<QString, HostFunction>& functions)
{
    enter([&](lua_State* state) {
        lua_pushvalue(state, LUA_GLOBALSINDEX);
        for (const auto& name : path.split('.')) {
            lua_getfield(state, -1, name.toUtf8().constData());
            if (!lua_istable(state, -1)) {
                lua_pop(state, 1);
                lua_newtable(state);
                lua_pushvalue(state, -1);
                lua_setfield(state, -3, name.toUtf8().constData());
            }
            lua_remove(state, -2);
        }
        for (const auto& [name, function] : functions) {
            pushHostFunction(state, function);
            lua_setfield(state, -2, name.toUtf8().constData());
        }
    });
}

int LuaEngine::luaBlockTrampoline(lua_State* state)
{
    auto& engine = engineOf(state);
    const auto index = static_cast<size_t>(lua_tointeger(state, lua_upvalueindex(1)));
    if (engine.m_isClosing || index >= engine.m_hostFunctions.size())
        luaRaise(state, "Internal error: function context lost");

    const auto result = engine.callHostFunction(state, index);
    engine.dropReleased(state);
    if (result.asyncRequest()) {
        if (state != engine.m_resumed || !lua_isyieldable(state))
            luaRaise(state, "attempt to yield across C-call boundary");
        engine.m_request = result.asyncRequest();
        return lua_yield(state, 0);
    }
    const auto count = int(result.results().size());
    luaL_checkstack(state, count, "too many values");
    for (const auto& value : result.results())
        luaPushObject(state, value);
    return count;
}

LuaResult LuaEngine::callHostFunction(lua_State* state, size_t index)
{
    const auto call = std::make_shared<LuaCall>();
    const auto keepFunction = [&](lua_State* state) {
        lua_pushvalue(state, -1);
        const auto reference = ++m_lastReference;
        m_functions[reference] = luaL_ref(state, LUA_REGISTRYINDEX);
        const auto marker = luaFunctionMarker(reference);
        call->functions.push_back({ marker,
            LuaFunction(
                std::make_shared<LuaFunction::Reference>(weak_from_this(), m_queue, reference)) });
        return marker;
    };
    Value::List values;
    const char* loss = nullptr;
    for (int position = 1, count = lua_gettop(state); position <= count; ++position)
        values.append(luaValueToObject(state, position, keepFunction, &loss));

    // From here on no Lua error can come by: what is caught is the application's own.
    const LuaArguments arguments(std::move(values), call, loss);
    const auto caller = std::exchange(m_caller, state);
    auto result = LuaResult::of([&] { return m_hostFunctions[index](arguments); });
    m_caller = caller;
    return result;
}

void LuaEngine::releaseFunction(qint64 reference)
{
    // A reference can go while a Lua error passes by, when Lua must not be touched.
    if (const auto function = m_functions.extract(reference))
        m_releasedAnchors.push_back(function.mapped());
}

void LuaEngine::dropReleased(lua_State* state)
{
    for (; !m_releasedAnchors.empty(); m_releasedAnchors.pop_back())
        luaL_unref(state, LUA_REGISTRYINDEX, m_releasedAnchors.back());
}

qint64 LuaEngine::createCoroutine(const LuaFunction& function)
{
    const auto found = m_functions.find(function.m_reference->number);
    if (found == m_functions.end() || function.m_reference->engine.lock().get() != this)
        throw LuaError::executionFailed("Invalid function reference");
    Coroutine coroutine {};
    enter([&, anchor = found->second](lua_State* state) {
        lua_State* thread = lua_newthread(state);
        lua_rawgeti(state, LUA_REGISTRYINDEX, anchor);
        lua_xmove(state, thread, 1);
        coroutine.anchor = luaL_ref(state, LUA_REGISTRYINDEX);
    });
    m_coroutines[++m_lastReference] = coroutine;
    return m_lastReference;
}

LuaEngine::Step LuaEngine::resumeCoroutine(qint64 reference, const Value::List& arguments)
{
    const auto found = m_coroutines.find(reference);
    if (found == m_coroutines.end())
        throw LuaError::executionFailed("Invalid coroutine reference");
    const auto coroutine = found->second;
    if (coroutine.isFinished)
        throw LuaError::executionFailed("Coroutine has finished");
    if (coroutine.status > LUA_YIELD)
        throw LuaError::executionFailed(
            "Coroutine not resumable, status: " + QString::number(coroutine.status));

    Step step {};
    // Also when it fails before or after it has run: it can't go on then.
    int status = LUA_ERRRUN;
    const auto keepStatus = qScopeGuard([&] {
        // The step itself may have released it.
        const auto found = m_coroutines.find(reference);
        if (found != m_coroutines.end()) {
            found->second.status = status;
            found->second.isFinished = status == 0;
        }
    });
    enter([&](lua_State* state) {
        // Stays on the stack, so that a coroutine released by its own step isn't collected.
        lua_rawgeti(state, LUA_REGISTRYINDEX, coroutine.anchor);
        lua_State* thread = lua_tothread(state, -1);
        const int count = int(arguments.size());
        for (const auto& argument : arguments)
            luaPushObject(state, argument);
        if (!lua_checkstack(thread, count + 1))
            luaRaise(state, "stack overflow");
        lua_xmove(state, thread, count);

        const auto resumed = std::exchange(m_resumed, thread);
        m_request.reset();
        const int result = lua_resume(thread, count);
        m_resumed = resumed;
        step.request = std::exchange(m_request, {});
        if (result > LUA_YIELD) {
            status = result;
            lua_xmove(thread, state, 1);
            lua_error(state);
        }
        if (lua_gettop(thread) > 0) {
            lua_xmove(thread, state, 1);
            lua_settop(thread, 0);
            const char* loss = nullptr;
            step.value = read(state, -1, &loss);
            // Someone may wait for the result.
            if (loss)
                luaRaise(state, loss);
        }
        status = result;
    });
    step.isFinished = status == 0;
    return step;
}

std::optional<QString> LuaEngine::coroutineStatus(qint64 reference) const
{
    const auto coroutine = m_coroutines.find(reference);
    if (coroutine == m_coroutines.end())
        return std::nullopt;
    const auto& [anchor, status, isFinished] = coroutine->second;
    return isFinished || status > LUA_YIELD ? "dead" : "suspended";
}

void LuaEngine::releaseCoroutine(qint64 reference)
{
    if (const auto coroutine = m_coroutines.extract(reference))
        m_releasedAnchors.push_back(coroutine.mapped().anchor);
}

bool LuaEngine::isInCoroutine() const
{
    return m_caller && m_caller == m_resumed && lua_isyieldable(m_caller);
}

QString LuaEngine::callingLine() const
{
    lua_Debug call {};
    for (int level = 1; lua_getstack(m_caller, level, &call); ++level) {
        lua_getinfo(m_caller, "Sl", &call);
        if (*call.source == '@')
            return QString::fromUtf8(call.source).section('/', -1) + ':'
                + QString::number(call.currentline);
    }
    return {};
}
