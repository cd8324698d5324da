/*
 * Runs a plugin's SQL on one SQLite connection. execute() and query() each build a Run, which
 * prepares the statement, refuses a second one, binds the values and steps through the rows; its
 * destructor finalizes the statement. Both get the connection from connection(), which opens the
 * database again after release() has closed it. The mutex guards opening, closing and breaking
 * off, and is recursive because release() and breakOff() reach connection() while they hold it.
 */
#include "Core/LuaAPI/PluginDatabase.h"

#include "Core/Data/DatabaseErrors.h"
#include "Core/Lua/LuaValues.h"
#include "Core/LuaAPI/TextForm.h"
#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Values/OlderText.h"

#include <cmath>
#include <sqlite3.h>
#include <SQLiteCpp/Database.h>
#include <SQLiteCpp/Exception.h>

namespace {

using Step = PluginDatabaseError::Step;

/// One run of a statement.
class Run {
public:
    Run(sqlite3* database, const QString& sql, const Value& values)
        : m_database(database)
        , m_statement(nullptr, sqlite3_finalize)
    {
        sqlite3_stmt* statement = nullptr;
        const auto text = sql.toUtf8();
        const char* rest = nullptr;
        // Compiles the first statement alone. `rest` then points behind it into `text`, which must
        // live until holdsStatement() has looked at it.
        const int code = sqlite3_prepare_v2(database, text.constData(), -1, &statement, &rest);
        // The statement gets its owner before anything below can throw; a constructor that throws
        // still destroys its finished members, and so finalizes it.
        m_statement.reset(statement);
        if (code != SQLITE_OK)
            fail(Step::Preparing);
        // Empty text or a mere comment compiles without an error, but to no statement.
        if (!statement)
            throw PluginDatabaseError(Step::Preparing, "there is no statement");
        if (holdsStatement(rest))
            throw PluginDatabaseError(Step::Preparing, "only one statement can run at a time");
        bindAll(values);
        for (int column = 0; column < sqlite3_column_count(statement); ++column)
            m_columns.append(QString::fromUtf8(sqlite3_column_name(statement, column)));
    }

    /// Is there another row?
    bool step()
    {
        const int code = sqlite3_step(m_statement.get());
        if (code != SQLITE_ROW && code != SQLITE_DONE)
            fail(Step::Running);
        return code == SQLITE_ROW;
    }

    /// Ends also before the last row. Only then is stored what a statement with rows has changed.
    void finish()
    {
        // The reset can fail by itself, for instance when the commit that it brings about does.
        if (sqlite3_reset(m_statement.get()) != SQLITE_OK)
            fail(Step::Running);
    }

    /// Adds to the bytes that the rows take in Lua.
    Value::Dictionary row(qint64& size) const
    {
        Value::Dictionary row;
        // An estimate: 100 bytes for the table, 24 for each value, and the length of texts and
        // blobs. A row with a number and the text "abc" counts 100 + 24 + 24 + 3 = 151.
        size += 100;
        for (int column = 0; column < m_columns.size(); ++column)
            row.insert(m_columns[column], value(column, size));
        return row;
    }

private:
    /// Comments and semicolons are none.
    bool holdsStatement(const char* text) const
    {
        // Each call moves `text` behind what it has read, so the loop passes over pieces like ";"
        // until the text ends. What doesn't compile counts as a statement too.
        while (*text) {
            sqlite3_stmt* statement = nullptr;
            const int code = sqlite3_prepare_v2(m_database, text, -1, &statement, &text);
            sqlite3_finalize(statement);
            if (code != SQLITE_OK || statement)
                return true;
        }
        return false;
    }

    // Must directly follow the call that failed, because SQLite keeps the code and message of the
    // connection's latest call alone. Reported damage is told as an input/output error when
    // hasDiskFailed() confirms it.
    [[noreturn]] void fail(Step step) const
    {
        const bool isDamaged = sqlite3_errcode(m_database) == SQLITE_CORRUPT;
        throw PluginDatabaseError(step,
            isDamaged && hasDiskFailed(m_database) ? sqlite3_errstr(SQLITE_IOERR)
                                                   : sqlite3_errmsg(m_database));
    }

    /// Null stands for nothing, also where an empty blob lies.
    Value value(int column, qint64& size) const
    {
        auto* statement = m_statement.get();
        size += 24;
        switch (sqlite3_column_type(statement, column)) {
        case SQLITE_INTEGER: return qint64(sqlite3_column_int64(statement, column));
        case SQLITE_FLOAT: return sqlite3_column_double(statement, column);
        case SQLITE_TEXT: {
            const auto* text
                = reinterpret_cast<const char*>(sqlite3_column_text(statement, column));
            // Asked after the text itself: fetching that may convert the value, and the length
            // must be that of the converted form.
            const int length = sqlite3_column_bytes(statement, column);
            size += length;
            return textFromAnyProgram({ text, length });
        }
        case SQLITE_BLOB: {
            const auto* bytes = static_cast<const char*>(sqlite3_column_blob(statement, column));
            const int length = sqlite3_column_bytes(statement, column);
            size += length;
            return bytes ? Value(QByteArray(bytes, length)) : Value();
        }
        default: return {};
        }
    }

    void bindAll(const Value& values)
    {
        // Placeholders count from 1, so the list's position 0 goes to the first. A placeholder
        // that gets no value is NULL to SQLite; a value too many fails in bind() as out of range.
        if (const auto list = values.list()) {
            for (qsizetype position = 0; position < list->size(); ++position)
                bind(int(position) + 1, list->at(position));
        } else if (const auto table = values.dictionary()) {
            for (auto entry = table->begin(); entry != table->end(); ++entry)
                bind(placeholder(entry.key()), entry.value());
        } else if (!values.isNull()) {
            throw PluginDatabaseError::notOneTable();
        }
    }

    /// Also by position: Lua has no nil in a table, and `{ 1, nil, 3 }` arrives with the keys 1
    /// and 3.
    int placeholder(const Value& key) const
    {
        // A missing position compares as less than any number, so keys that aren't integers go on
        // to the search by name.
        if (const auto position = key.integer(); position > 0 && position <= INT_MAX)
            return int(*position);
        const auto name = key.text().value_or(QString()).toUtf8();
        // The empty sign lets a key that brings its own, such as ":name", match as it stands. A
        // plain "name" is then tried as ":name", "@name" and "$name", and the first hit wins.
        for (const auto* sign : { "", ":", "@", "$" }) {
            const QByteArray whole = sign + name;
            const int index = sqlite3_bind_parameter_index(m_statement.get(), whole.constData());
            if (index > 0)
                return index;
        }
        throw PluginDatabaseError(Step::Binding, ": no placeholder has the name " + textForm(key));
    }

    void bind(int index, const Value& value)
    {
        // SQLite would store nothing in its place.
        if (std::isnan(value.number().value_or(0)))
            throw PluginDatabaseError(Step::Binding, ": 0/0 isn't a number");
        auto* statement = m_statement.get();
        // Booleans are stored as 1 or 0. Whole numbers must be asked for before numbers in
        // general, or they would be bound as floating point. SQLITE_TRANSIENT makes SQLite copy
        // the text, whose buffer is gone after the call.
        int code;
        if (const auto boolean = value.boolean())
            code = sqlite3_bind_int64(statement, index, *boolean);
        else if (const auto integer = value.wholeNumber())
            code = sqlite3_bind_int64(statement, index, *integer);
        else if (const auto number = value.number())
            code = sqlite3_bind_double(statement, index, *number);
        else if (value.isNull())
            code = sqlite3_bind_null(statement, index);
        else
            code = sqlite3_bind_text(
                statement, index, textForm(value).toUtf8().constData(), -1, SQLITE_TRANSIENT);
        if (code == SQLITE_OK)
            return;
        // Its kind alone: the value may be a password.
        Log::error("[LuaPluginAPI] Failed to bind parameter at index ", index - 1, ": kind ",
            int(value.kind()));
        throw PluginDatabaseError(Step::Binding, QStringLiteral(": ") + sqlite3_errmsg(m_database));
    }

    // Belongs to the PluginDatabase, which must keep it open as long as this run lives.
    sqlite3* const m_database;
    std::unique_ptr<sqlite3_stmt, int (*)(sqlite3_stmt*)> m_statement;
    Value::List m_columns;
};

}

PluginDatabaseError::PluginDatabaseError(Step step, const QString& text)
    : AppError("PluginDatabase", step, text)
    , step(step)
{
}

PluginDatabaseError PluginDatabaseError::notOneTable()
{
    return { Binding, ": the values must stand in one table" };
}

PluginDatabase::PluginDatabase(const QString& path, std::function<bool()> shouldEnd)
    : m_path(path)
    , m_shouldEnd(std::move(shouldEnd))
{
    // Opened at once, so that a failure reaches whoever constructs the object and not the first
    // statement.
    open();
}

// Defined here because the header only declares SQLite::Database, and deleting it needs the whole
// type.
PluginDatabase::~PluginDatabase() = default;

void PluginDatabase::open()
{
    // Milliseconds that a statement waits for a lock held by another connection before it fails as
    // busy.
    constexpr int patience = 5000;
    try {
        // FULLMUTEX lets several threads use the one connection, which breakOff() relies on.
        m_database = std::make_unique<SQLite::Database>(pathBytes(m_path).toStdString(),
            SQLite::OPEN_READWRITE | SQLite::OPEN_CREATE | SQLite::OPEN_FULLMUTEX, patience);
    } catch (const SQLite::Exception& error) {
        throw AppError("PluginDatabase", error.getErrorCode(), error.what());
    }
    // Counted in instructions of SQLite's virtual machine. When the answer is true, SQLite
    // interrupts the running statement, which then fails in step(). The handler belongs to the
    // connection, so every opening must set it anew.
    constexpr int stepsBetweenQuestions = 10'000;
    const auto ask = [](void* database) -> int {
        return static_cast<PluginDatabase*>(database)->m_shouldEnd();
    };
    sqlite3_progress_handler(m_database->getHandle(), stepsBetweenQuestions, ask, this);
}

void PluginDatabase::release()
{
    std::scoped_lock lock(m_openingMutex);
    // Closing a database in memory would lose its tables, so only its transaction is taken back.
    // For a file, closing does that as well.
    if (m_path == ":memory:")
        rollBack();
    else
        m_database.reset();
}

sqlite3* PluginDatabase::connection()
{
    std::scoped_lock lock(m_openingMutex);
    if (!m_database)
        open();
    return m_database->getHandle();
}

void PluginDatabase::execute(const QString& sql, const Value& values)
{
    Run run(connection(), sql, values);
    // One step runs a statement without rows to its end; finish() ends one that still has rows.
    run.step();
    run.finish();
}

Value::List PluginDatabase::query(const QString& sql, const Value& values)
{
    Run run(connection(), sql, values);
    Value::List rows;
    qint64 size = 0;
    while (run.step()) {
        rows.append(run.row(size));
        // Checked after each row, so that a huge result stops on the way instead of filling memory
        // first.
        if (size > mostLuaBytes)
            throw AppError("PluginDatabase", SQLITE_TOOBIG, "Query result is too large");
    }
    return rows;
}

bool PluginDatabase::isInTransaction() const
{
    // SQLite switches autocommit off at BEGIN and on again when the transaction ends, even if it
    // rolls back by itself after an error. Asking it avoids a flag of our own that could go stale.
    return m_database && !sqlite3_get_autocommit(m_database->getHandle());
}

void PluginDatabase::rollBack()
{
    // ROLLBACK without an open transaction would be an error.
    if (isInTransaction())
        execute("ROLLBACK");
}

void PluginDatabase::breakOff()
{
    // Held until the end, so that release() can't close the connection between the question and
    // the ROLLBACK.
    std::scoped_lock lock(m_openingMutex);
    if (!isInTransaction())
        return;
    // After the transaction, a statement that was on its way would be stored alone.
    execute("PRAGMA query_only = ON");
    // query_only stays on for this connection: with a file, writing fails until release() has
    // closed it and the next statement opens it again.
    execute("ROLLBACK");
}

qint64 PluginDatabase::changes() const
{
    // The count belongs to the connection and is lost with it, so it must be asked for before
    // release().
    return m_database ? sqlite3_changes(m_database->getHandle()) : 0;
}

qint64 PluginDatabase::lastInsertId() const
{
    return m_database ? sqlite3_last_insert_rowid(m_database->getHandle()) : 0;
}
