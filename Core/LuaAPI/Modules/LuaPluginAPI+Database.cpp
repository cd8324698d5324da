#include "Core/Lua/KeptNames.h"
#include "Core/LuaAPI/HandleRegistry.h"
#include "Core/LuaAPI/LuaAPIModules.h"
#include "Core/LuaAPI/PluginDatabase.h"
#include "Core/LuaAPI/ThreadScheduler.h"
#include "Platform/Base/Files/StandardFolders.h"

namespace {

HandleRegistry<PluginDatabase>& databases()
{
    static auto* registry = new HandleRegistry<PluginDatabase>({ .type = "Database",
        .limit = 50,
        .limitMessage = "Maximum database limit reached (50)",
        .logTag = "[LuaPluginAPI+Database]",
        .started = {},
        .stopped = "Database closed: handle ",
        .cleanedUp = {},
        .plural = "database connections" });
    return *registry;
}

/// Never used twice by a plugin, also after the database was closed.
qint64 nextHandle(qint64 plugin)
{
    static std::mutex mutex;
    static std::map<qint64, qint64> last;
    std::scoped_lock lock(mutex);
    return ++last[plugin];
}

/// Many plugins leave it to Lua to tidy up, which knows nothing of the open files.
void closeForgottenOnes(LuaPluginAPI& api)
{
    const auto held = api.engine().call("__db_held").list().value_or(Value::List());
    for (const auto& handle : databases().ids(api.number())) {
        if (!held.contains(handle.toLongLong()))
            databases().stop(api.number(), handle);
    }
}

/// A form that stays open over an update still stores there what was typed.
void letGoOfAll(LuaPluginAPI& api)
{
    if (api.engine().stage() != LuaEngine::Stage::Last) {
        databases().stopAll(api.number());
        return;
    }
    for (const auto& handle : databases().ids(api.number())) {
        if (const auto database = databases().find(api.number(), handle))
            database->release();
    }
}

/// A plugin that was loaded anew meanwhile can't commit what it has begun.
void breakOffAll(qint64 plugin)
{
    for (const auto& handle : databases().ids(plugin)) {
        if (const auto database = databases().find(plugin, handle))
            Outcome<void>::of([&] { database->breakOff(); });
    }
}

LuaResult unknownHandle(qint64 handle)
{
    const auto message = "Invalid database handle: " + QString::number(handle);
    Log::error("[LuaPluginAPI] ", message);
    return LuaResult::failure(message);
}

/// Null when the first argument names no open database.
std::shared_ptr<PluginDatabase> databaseOf(const LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto handle = arguments.integer(0);
    return handle ? databases().find(api.number(), QString::number(*handle)) : nullptr;
}

LuaResult open(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto [path] = arguments.all<QString>("Missing path argument");
    // SQLite would take it for a database that is gone at the end.
    if (path.isEmpty())
        return LuaResult::failure("Missing path argument");
    if (databases().isFull(api))
        closeForgottenOnes(api);
    if (databases().isFull(api))
        return databases().limitFailure();
    const auto fullPath = expandingTilde(path);
    Log::info("[LuaPluginAPI+Database] Plugin '",
        api.pluginId().isEmpty() ? "unknown" : api.pluginId(), "' opening database: ", fullPath);
    const auto shouldEnd = [engine = api.engine().weak_from_this()] {
        const auto living = engine.lock();
        return !living || living->stopsWork();
    };
    try {
        const auto database = std::make_shared<PluginDatabase>(fullPath, shouldEnd);
        const auto handle = nextHandle(api.number());
        databases().add({ api.number(), QString::number(handle), api.queue() }, database);
        Log::debug("[LuaPluginAPI] Database opened: ", path, ", handle: ", handle);
        return Value::dictionary({ { "__db_handle", handle }, { "__type", "Database" } });
    } catch (const AppError& error) {
        Log::error("[LuaPluginAPI] Failed to open database: ", path, ", error: ", error.code());
        return LuaResult::failure("Failed to open database: SQLite error "
            + QString::number(error.code()) + ": " + error.text() + ": " + fullPath);
    }
}

/// Runs a statement and tells what failed; its text never reaches the log.
template <class Work>
LuaResult perform(
    LuaPluginAPI& api, const LuaArguments& arguments, const char* prepareFailure, Work&& work)
{
    const auto [handle, sql] = arguments.all<qint64, QString>("Invalid arguments");
    const auto database = databaseOf(api, arguments);
    if (!database)
        return unknownHandle(handle);
    const auto further = arguments.values().mid(3);
    try {
        // Such as `execute(sql, 1, "x")`.
        if (!std::ranges::all_of(further, &Value::isNull))
            throw PluginDatabaseError::notOneTable();
        return work(*database, sql, arguments.value(2));
    } catch (const PluginDatabaseError& error) {
        if (error.step == PluginDatabaseError::Binding)
            return LuaResult::failure("Failed to bind parameters" + error.text());
        const bool isPreparing = error.step == PluginDatabaseError::Preparing;
        Log::error("[LuaPluginAPI] ",
            isPreparing ? "SQL prepare failed: " : "SQL execution failed: ", error,
            ", SQL length: ", sql.size());
        return LuaResult::failure((isPreparing ? prepareFailure : "SQL error: ") + error.text());
    }
}

LuaResult execute(LuaPluginAPI& api, const LuaArguments& arguments)
{
    return perform(api, arguments,
        "SQL error: ", [&](PluginDatabase& database, const QString& sql, const Value& values) {
            const bool wasInTransaction = database.isInTransaction();
            database.execute(sql, values);
            const auto task = api.threadScheduler().runningTask();
            const auto name = "database " + QString::number(*arguments.integer(0));
            // What later functions store would go into it, and never reach the file.
            if (!wasInTransaction && database.isInTransaction()) {
                const auto undo = [database = std::weak_ptr(databaseOf(api, arguments))] {
                    if (const auto open = database.lock())
                        Outcome<void>::of([&] { open->rollBack(); });
                };
                api.engine().addUndo(undo);
                if (task)
                    task->undos[name] = undo;
            } else if (!database.isInTransaction()) {
                if (task)
                    task->undos.erase(name);
            } else if (!api.engine().hasUndos() && !(task && task->undos.contains(name))) {
                api.noteOnce("app.database: A transaction is still open that was begun earlier. "
                             "Nothing is stored until its commit()");
            }
            Log::debug("[LuaPluginAPI] SQL executed");
            return LuaResult(true);
        });
}

LuaResult query(LuaPluginAPI& api, const LuaArguments& arguments)
{
    return perform(api, arguments, "SQL prepare failed: ",
        [](PluginDatabase& database, const QString& sql, const Value& values) {
            const auto rows = database.query(sql, values);
            Log::debug("[LuaPluginAPI] SQL query completed");
            return LuaResult(rows);
        });
}

LuaResult changes(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto database = databaseOf(api, arguments);
    return database ? database->changes() : 0;
}

LuaResult lastInsertId(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto database = databaseOf(api, arguments);
    return database ? database->lastInsertId() : 0;
}

/// The rows of a question about the database's own tables.
Outcome<Value::List> rowsOf(const LuaPluginAPI& api, const LuaArguments& arguments,
    const QString& sql, const Value::List& values = {})
{
    const auto rows = Outcome<Value::List>::of([&] {
        const auto database = databaseOf(api, arguments);
        if (!database)
            throw AppError("Database", 1, "The database is closed");
        return database->query(sql, values);
    });
    if (!rows)
        Log::error("[LuaPluginAPI] ", rows.errorText());
    return rows;
}

LuaResult tableExists(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto name = arguments.text(1);
    if (!arguments.integer(0) || !name)
        return LuaResult::failure("Invalid arguments");
    const auto rows = rowsOf(
        api, arguments, "SELECT name FROM sqlite_master WHERE type='table' AND name=?", { *name });
    return rows ? LuaResult(!rows.value().isEmpty())
                : LuaResult::failure("Failed to query table existence: " + rows.errorText(),
                    LuaErrorCode::OperationFailed, /*failureValue*/ Value());
}

LuaResult tables(LuaPluginAPI& api, const LuaArguments& arguments)
{
    if (!arguments.integer(0))
        return LuaResult::failure("Invalid arguments");
    const auto rows = rowsOf(api, arguments,
        "SELECT name FROM sqlite_master WHERE type='table' AND name NOT LIKE 'sqlite_%' "
        "ORDER BY name");
    if (!rows)
        return LuaResult::failure("Failed to query tables: " + rows.errorText());
    Value::List names;
    for (const auto& row : rows.value())
        names.append(row["name"]);
    return names;
}

LuaResult columns(LuaPluginAPI& api, const LuaArguments& arguments)
{
    auto name = arguments.text(1);
    if (!arguments.integer(0) || !name)
        return LuaResult::failure("Invalid arguments");
    const auto rows
        = rowsOf(api, arguments, "PRAGMA table_info('" + name->replace("'", "''") + "')");
    if (!rows)
        return LuaResult::failure("Failed to query columns: " + rows.errorText());
    Value::List descriptions;
    for (const auto& row : rows.value()) {
        descriptions.append(Value::dictionary({ { "name", row["name"] }, { "type", row["type"] },
            { "notnull", row["notnull"].integer() == 1 }, { "defaultValue", row["dflt_value"] },
            { "primaryKey", row["pk"].integer() == 1 } }));
    }
    return descriptions;
}

LuaResult close(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto [handle] = arguments.all<qint64>("Invalid arguments");
    return databases().stop(api.number(), QString::number(handle)) ? LuaResult(true)
                                                                   : unknownHandle(handle);
}

void setup(LuaPluginAPI& api)
{
    api.registerHiddenFunctions({
        { .name = "__db_execute",
            .handler = execute,
            .failureValue = false,
            .takesFunctions = false },
        { .name = "__db_query", .handler = query, .takesFunctions = false },
        { .name = "__db_changes", .handler = changes },
        { .name = "__db_lastInsertId", .handler = lastInsertId },
        { .name = "__db_tableExists", .handler = tableExists, .failureValue = false },
        { .name = "__db_tables", .handler = tables },
        { .name = "__db_columns", .handler = columns },
        { .name = "__db_close", .handler = close, .failureValue = false },
    });
    api.engine().execute(QString(keptNames) + R"lua(
        local made = setmetatable({}, { __mode = "k" })
        function __db_held()
            collectgarbage()
            local held = {}
            for database in pairs(made) do held[#held + 1] = database.__db_handle end
            return held
        end
        __DatabaseMT = { __made = function(self) made[self] = true end, __index = {
            execute = function(self, ...) return __db_execute(self.__db_handle, ...) end,
            query = function(self, ...) return __db_query(self.__db_handle, ...) end,
            begin = function(self) return __db_execute(self.__db_handle, "BEGIN TRANSACTION") end,
            commit = function(self) return __db_execute(self.__db_handle, "COMMIT") end,
            rollback = function(self) return __db_execute(self.__db_handle, "ROLLBACK") end,
            changes = function(self) return __db_changes(self.__db_handle) end,
            lastInsertId = function(self) return __db_lastInsertId(self.__db_handle) end,
            tableExists = function(self, name) return __db_tableExists(self.__db_handle, name) end,
            tables = function(self) return __db_tables(self.__db_handle) end,
            columns = function(self, name) return __db_columns(self.__db_handle, name) end,
            close = function(self) return __db_close(self.__db_handle) end,
        } }
    )lua");
    api.addCleanupHandler([&api] { letGoOfAll(api); });
    api.engine().lockedOut = [plugin = api.number()] { breakOffAll(plugin); };
}

}

const LuaAPIModule& databaseModule()
{
    static const LuaAPIModule module {
        .path = "app.database",
        .permission = "database",
        .functions = { { .name = "open", .handler = open } },
        .setup = setup,
    };
    return module;
}
