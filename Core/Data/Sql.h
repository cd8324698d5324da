#pragma once

#include <optional>
#include <QList>
#include <QString>
#include <SQLiteCpp/SQLiteCpp.h>

/// How the program's types go into statements and come out of rows.
namespace Sql {

inline void bind(SQLite::Statement& statement, int index, const QString& text)
{
    const auto bytes = text.toUtf8();
    statement.bind(index, std::string(bytes.constData(), bytes.size()));
}
// Without it a literal would count as a bool.
inline void bind(SQLite::Statement& statement, int index, const char* text)
{
    statement.bind(index, text);
}
inline void bind(SQLite::Statement& statement, int index, bool value)
{
    statement.bind(index, value ? 1 : 0);
}
inline void bind(SQLite::Statement& statement, int index, int value)
{
    statement.bind(index, value);
}
inline void bind(SQLite::Statement& statement, int index, qint64 value)
{
    statement.bind(index, static_cast<int64_t>(value));
}
inline void bind(SQLite::Statement& statement, int index, double value)
{
    statement.bind(index, value);
}
template <class T> void bind(SQLite::Statement& statement, int index, const std::optional<T>& value)
{
    if (value)
        bind(statement, index, *value);
    else
        statement.bind(index);
}

/// A statement with its values: `Sql::statement(db, "… WHERE id = ?", id)`.
template <class... Values>
SQLite::Statement statement(SQLite::Database& database, const char* sql, const Values&... values)
{
    SQLite::Statement statement(database, sql);
    int index = 0;
    (bind(statement, ++index, values), ...);
    return statement;
}

/// Runs a statement that answers no rows; answers the number of changed ones.
template <class... Values>
int execute(SQLite::Database& database, const char* sql, const Values&... values)
{
    return statement(database, sql, values...).exec();
}

inline void read(const SQLite::Column& column, QString& text)
{
    const auto* characters = column.getText();
    text = QString::fromUtf8(characters, column.getBytes());
}
inline void read(const SQLite::Column& column, bool& value) { value = column.getInt() != 0; }
inline void read(const SQLite::Column& column, int& value) { value = column.getInt(); }
inline void read(const SQLite::Column& column, qint64& value) { value = column.getInt64(); }
inline void read(const SQLite::Column& column, double& value) { value = column.getDouble(); }
template <class T> void read(const SQLite::Column& column, std::optional<T>& value)
{
    if (column.isNull())
        value.reset();
    else
        read(column, value.emplace());
}

/// All rows of a query as records.
template <class Record> auto records(SQLite::Statement statement)
{
    QList<decltype(Record::fromRow(statement))> records;
    while (statement.executeStep())
        records.append(Record::fromRow(statement));
    return records;
}

/// The first row as a record, or nothing.
template <class Record> auto first(SQLite::Statement statement)
{
    using Found = decltype(Record::fromRow(statement));
    using Result = std::conditional_t<std::is_same_v<Found, Record>, std::optional<Record>, Found>;
    return statement.executeStep() ? Result(Record::fromRow(statement)) : Result();
}

/// A column of the present row: `Sql::value<QString>(statement, "title")`.
template <class T, class Column> T value(SQLite::Statement& statement, Column column)
{
    T value {};
    read(statement.getColumn(column), value);
    return value;
}

/// The first column of the first row, or nothing.
template <class T> std::optional<T> firstValue(SQLite::Statement statement)
{
    return statement.executeStep() ? std::optional(value<T>(statement, 0)) : std::nullopt;
}

}
