#pragma once

#include "Platform/Base/AppError.h"
#include "Platform/Base/Values/Value.h"

#include <functional>
#include <memory>
#include <mutex>

namespace SQLite {
class Database;
}
struct sqlite3;

/// Why a statement did not run, in SQLite's words.
class PluginDatabaseError : public AppError {
public:
    enum Step { Preparing, Binding, Running };

    PluginDatabaseError(Step step, const QString& text);
    /// The values for the placeholders aren't the one table that holds them all.
    static PluginDatabaseError notOneTable();

    const Step step;
};

/// A SQLite file that a plugin has opened. Whatever lies in its statements, SQLite alone decides.
class PluginDatabase {
public:
    /// Makes the file when missing. Long statements ask now and then whether they should end.
    /// Throws an AppError with SQLite's code.
    PluginDatabase(const QString& path, std::function<bool()> shouldEnd);
    ~PluginDatabase();

    /// Closes the file until the next statement, and takes an open transaction back. One that is
    /// never stored stays open.
    void release();

    /// Runs one statement; rows aren't read. The values for its placeholders are a list or a table
    /// by position or name: `{ name = "x" }` is for `:name`, `@name` and `$name`.
    void execute(const QString& sql, const Value& values = {});
    /// Each row is a table by column name. Throws when they don't fit into a plugin's memory.
    Value::List query(const QString& sql, const Value& values = {});

    /// Between BEGIN and COMMIT or ROLLBACK.
    bool isInTransaction() const;
    /// Takes the open transaction back, if there is one.
    void rollBack();
    /// The same from any thread, while the plugin may be storing more for it: that fails.
    void breakOff();

    /// Rows changed by the last statement that changed any.
    qint64 changes() const;
    qint64 lastInsertId() const;

private:
    void open();
    /// Opens the file when it was released.
    sqlite3* connection();

    const QString m_path;
    std::function<bool()> m_shouldEnd;
    std::recursive_mutex m_openingMutex;
    std::unique_ptr<SQLite::Database> m_database;
};
