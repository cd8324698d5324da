#pragma once

#include "Core/Lua/LuaArguments.h"
#include "Core/Lua/LuaResult.h"
#include "Platform/Base/Queues/SerialQueue.h"

#include <atomic>
#include <deque>
#include <map>

struct lua_Debug;
struct lua_State;

/// One plugin's Lua: its own state, capped at 256 MiB, with 10,000,000 instructions for each
/// entry from outside. Code that has used them up ends, also when it catches errors.
///
/// Held by a `std::shared_ptr` and used on its queue only; it has no locks. What fails in Lua is
/// thrown as `LuaError::executionFailed`. An answer of nil and no answer are both null.
class LuaEngine : public std::enable_shared_from_this<LuaEngine> {
public:
    using HostFunction = std::function<LuaResult(const LuaArguments& arguments)>;

    /// A queue with the stack that Lua needs.
    static std::shared_ptr<SerialQueue> makeQueue(const QString& label);
    explicit LuaEngine(std::shared_ptr<SerialQueue> queue);
    ~LuaEngine();
    LuaEngine(const LuaEngine&) = delete;
    LuaEngine& operator=(const LuaEngine&) = delete;

    /// What a plugin does as it goes may have to save something: what ends an earlier stage leaves
    /// the later ones alone. When all is over, only callbacks of forms that stay open still run.
    enum class Stage { None, Usual, Uninstallation, Last, Over };
    void setStage(Stage stage) { m_stage = stage; }
    Stage stage() const { return m_stage; }
    /// From any thread, before the plugin is unloaded: long work for it ends early.
    void askToEnd(Stage stage = Stage::Usual) { m_stoppedStage = stage; }
    bool isAskedToEnd() const { return m_stoppedStage != Stage::None; }
    /// From any thread, when the running code goes on in spite of that: it ends with its next call.
    void endWithNextCall(Stage stage) { m_endedStage = stage; }
    /// From any thread, when others use what the plugin has stored: code that still runs ends with
    /// its next call, and the later stages don't run any more.
    void lockOut()
    {
        m_isLockedOut = true;
        if (isLockedOut() && lockedOut)
            lockedOut();
    }
    bool isLockedOut() const { return m_isLockedOut && m_stage != Stage::Over; }
    /// Has the plugin been unloaded, or replaced while it was busy?
    bool isOver() const { return m_isLockedOut || m_stage == Stage::Over; }
    /// From any thread: long work for the running code looks here. When it has to stop, the code
    /// must end with it, which would take half of the work, or of a wait, for the whole.
    bool stopsWork() { return m_stage <= m_stoppedStage && (m_hasStoppedWork = true); }
    /// Must the running code end, so that its calls do nothing any more?
    bool isTimeUp() const { return isLockedOut() || m_stage <= m_endedStage; }
    /// Has any work been stopped since the last time, or is the time up?
    bool endsWithThisCall() { return m_hasStoppedWork.exchange(false) || isTimeUp(); }
    /// From a function that Lua has called, for a plugin that is being unloaded: the code ends when
    /// it returns, whatever it catches.
    void endScript();
    /// From a function that Lua has called: takes back what is only begun should the code end with
    /// an error.
    void addUndo(std::function<void()> undo) { m_undos.push_back(std::move(undo)); }
    /// Has the running code begun something like that?
    bool hasUndos() const { return !m_undos.empty(); }

    /// Called by lockOut(), on its thread, while code still runs. Takes back what would keep the
    /// others from what is stored.
    std::function<void()> lockedOut;
    /// Hears what functions raise that were passed to the application and that it calls.
    std::function<void(const LuaError&)> callbackFailed;
    /// Hears what fails when the code has ended, such as writing a file that it has left open.
    std::function<void(const QString& reason)> tidyingFailed;

    /// When the running code was entered from outside, or that which ran last.
    std::chrono::steady_clock::time_point lastEntry() const { return m_lastEntry; }

    /// Names the newest function that the application keeps to call it later; 0 without any. Newer
    /// ones have higher numbers.
    qint64 newestKeptFunction() const
    {
        return m_functions.empty() ? 0 : m_functions.rbegin()->first;
    }

    /// The bytes that the Lua state holds.
    quint64 memoryUsage() const { return m_bytesInUse; }
    /// A fresh state with nothing but the standard library. Functions and coroutines of the old
    /// one can't be called any more.
    void reset();

    /// Runs a chunk and answers its last value.
    Value execute(const QString& source);
    Value executeFile(const QString& path);
    Value require(const QString& module);
    /// Calls a global function and answers its first result.
    Value call(const QString& function, const Value::List& arguments = {});

    Value getGlobal(const QString& name);
    void setGlobal(const QString& name, const Value& value);
    std::optional<QString> getString(const QString& name);
    /// Numbers and booleans: 2.7 gives 2, true gives 1.
    std::optional<qint64> getInt(const QString& name);
    std::optional<double> getDouble(const QString& name);
    std::optional<bool> getBool(const QString& name);
    std::optional<Value::List> getArray(const QString& name);
    std::optional<Value::Dictionary> getDictionary(const QString& name);

    /// Makes a global function.
    void registerFunction(const QString& name, HostFunction function);
    /// Puts functions into a table such as "app.file"; tables on the way are made when missing.
    void registerTable(const QString& path, const std::map<QString, HostFunction>& functions);

    // Coroutines: Lua functions that run in steps. References are never used twice.

    /// How a step ended.
    struct Step {
        bool isFinished;
        /// The last value returned or yielded.
        Value value;
        /// Asynchronous work that the coroutine waits for; its results are the next arguments.
        std::optional<LuaRequest> request;
    };
    /// Not started yet.
    qint64 createCoroutine(const LuaFunction& function);
    Step resumeCoroutine(qint64 reference, const Value::List& arguments = {});
    /// "suspended" or "dead"; nothing for a reference that names no coroutine.
    std::optional<QString> coroutineStatus(qint64 reference) const;
    /// Also while it runs: it then ends with its step.
    void releaseCoroutine(qint64 reference);
    /// Does the running function of the application stand directly in a coroutine that
    /// `resumeCoroutine` runs, so that it can answer with a request?
    bool isInCoroutine() const;
    /// The line of a script, such as "main.lua:10", from which the running function of the
    /// application was called. Empty in code that lies in no file.
    QString callingLine() const;

private:
    friend class LuaFunction;

    /// Where the Lua registry keeps a coroutine, and the status of its last step.
    struct Coroutine {
        int anchor;
        int status = 0;
        bool isFinished = false;
    };

    void open();
    void close();
    using Work = std::function<void(lua_State* state)>;
    /// Runs work that may raise Lua errors, within the limits, and throws the error.
    void enter(const Work& work);
    void collectGarbage();
    LuaResult callHostFunction(lua_State* state, size_t index);
    void pushHostFunction(lua_State* state, HostFunction function);
    Value read(lua_State* state, int index, const char** loss = nullptr);

    Value callFunction(qint64 reference, const Value::List& arguments);
    void releaseFunction(qint64 reference);
    /// Lets go of what was released while Lua couldn't be touched. Can raise a Lua error.
    void dropReleased(lua_State* state);

    static void* luaEngineAlloc(void* engine, void* block, size_t oldSize, size_t newSize);
    static LuaEngine& engineOf(lua_State* state);
    static int runEntry(lua_State* state);
    static int luaPanicHandler(lua_State* state);
    static void luaInstructionLimitHook(lua_State* state, lua_Debug* event);
    static int luaBlockTrampoline(lua_State* state);

    const std::shared_ptr<SerialQueue> m_queue;
    lua_State* m_state = nullptr;
    quint64 m_bytesInUse = 0;
    /// Since the code was entered from outside.
    quint64 m_mostBytesInUse = 0;
    bool m_isClosing = false;
    /// Has an allocation failed?
    bool m_isFull = false;
    bool m_isCollecting = false;
    std::atomic<Stage> m_stage = Stage::Usual;
    std::atomic<Stage> m_stoppedStage = Stage::None;
    std::atomic<Stage> m_endedStage = Stage::None;
    std::atomic<bool> m_hasStoppedWork = false;
    std::atomic<bool> m_isLockedOut = false;
    bool m_isScriptEnded = false;
    std::chrono::steady_clock::time_point m_lastEntry;

    /// The thread whose call of a host function is running, and the one that resumeCoroutine runs.
    lua_State* m_caller = nullptr;
    lua_State* m_resumed = nullptr;
    std::optional<LuaRequest> m_request;
    std::vector<std::function<void()>> m_undos;

    // A closure in Lua names its function by position: one saved by a plugin may outlive its name.
    std::deque<HostFunction> m_hostFunctions;
    qint64 m_lastReference = 0;
    std::map<qint64, int> m_functions;
    std::map<qint64, Coroutine> m_coroutines;
    std::vector<int> m_releasedAnchors;
};
