/*
 * Gives plugins the functions of app.csv, which turn CSV text into lists or tables and back.
 * Reading goes from the text, given or loaded from a path, through parsed(), which picks the
 * delimiter and the shape of the rows. Writing goes through generated(), which checks each row
 * with cellsOf() before it makes the text. The file variants add the loading or saving, and input
 * of the wrong shape ends as a failure with a message.
 */
#include "Core/LuaAPI/CsvText.h"
#include "Core/LuaAPI/LuaAPIModules.h"
#include "Core/LuaAPI/TextFile.h"
#include "Core/LuaAPI/TextForm.h"
#include "Platform/Base/Files/Files.h"

namespace {

/// The first row names the cells of the others.
Value::List keyedByFirst(const QList<QStringList>& rows)
{
    Value::List tables;
    // Row 0 holds the names, so the tables begin with row 1. With no rows at all the loop doesn't
    // run and rows[0] isn't touched.
    for (qsizetype row = 1; row < rows.size(); ++row) {
        Value::Dictionary table;
        // Rows may differ in length from the first: with 3 names, a row of 5 cells loses its last
        // 2, and a row of 2 cells has no entry for the third name.
        const auto count = std::min(rows[0].size(), rows[row].size());
        for (qsizetype column = 0; column < count; ++column)
            table.insert(rows[0][column], rows[row][column]);
        tables.append(table);
    }
    return tables;
}

Value parsed(const QString& text, const LuaOptions& options)
{
    auto delimiter = options.text("delimiter").value_or(QString());
    // Its first character, which may take two places.
    delimiter.truncate(!delimiter.isEmpty() && delimiter[0].isHighSurrogate() ? 2 : 1);
    const auto rows = CsvText::parse(text, delimiter.isEmpty() ? "," : delimiter);
    if (options.boolean("header").value_or(false))
        return keyedByFirst(rows);
    Value::List lists;
    lists.reserve(rows.size());
    for (const auto& row : rows)
        lists.append(row);
    return lists;
}

/// Lua has no nil in a table: a row with an empty place, say of a database, arrives as a table by
/// position. Nothing for any other.
std::optional<Value::List> cellsOf(const Value& row)
{
    const auto table = row.dictionary();
    if (!table)
        return row.list();
    // Bounds the filling below: a lone key of a billion would otherwise add as many empty cells.
    constexpr int mostColumns = 16384;
    Value::List cells;
    for (auto cell = table->begin(); cell != table->end(); ++cell) {
        // A key that is no integer counts as 0 and is refused with those below 1.
        const auto position = cell.key().integer().value_or(0);
        if (position < 1 || position > mostColumns)
            return std::nullopt;
        // Keys may come in any order and leave gaps: 1 and 3 alone give three cells with the
        // second empty. Empty places after the highest key can't be seen here, so such a row ends
        // up shorter.
        while (cells.size() < position)
            cells.append(QString());
        cells[position - 1] = cell.value();
    }
    return cells;
}

/// Nothing unless it is a list of lists, none of them empty.
std::optional<QString> generated(const Value& data, const LuaOptions& options)
{
    const auto rows = data.list();
    if (!rows || rows->isEmpty())
        return std::nullopt;
    QList<QStringList> cells;
    for (const auto& row : *rows) {
        const auto values = cellsOf(row);
        if (!values || values->isEmpty())
            return std::nullopt;
        QStringList texts;
        for (const auto& value : *values)
            texts.append(textForm(value));
        cells.append(texts);
    }
    return CsvText::text(cells, options.text("delimiter").value_or(","));
}

LuaResult parse(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [text] = arguments.all<QString>("Missing text argument");
    return parsed(text, arguments.options(1));
}

LuaResult parseFile(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [path] = arguments.all<QString>("Missing path argument");
    const auto text = TextFile::readData(path);
    if (!text)
        return LuaResult::failure("Failed to decode file as UTF-8: " + path);
    return parsed(*text, arguments.options(1));
}

LuaResult generate(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto text = generated(arguments.value(0), arguments.options(1));
    return text ? LuaResult(*text)
                : LuaResult::failure("Missing rows argument (expected array of arrays)");
}

LuaResult generateFile(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto path = arguments.text(0);
    if (!path || arguments.value(1).isNull())
        return LuaResult::failure("Missing path or rows argument");
    // The text is complete before the path is written to, so unusable rows leave an existing file
    // as it was.
    const auto text = generated(arguments.value(1), arguments.options(2));
    if (!text)
        return LuaResult::failure("Missing path or rows argument (expected array of arrays)");
    Files::writeContents(*path, text->toUtf8());
    return true;
}

}

const LuaAPIModule& csvModule()
{
    static const LuaAPIModule module {
        .path = "app.csv",
        .functions = {
            { .name = "parse", .handler = parse },
            { .name = "parseFile", .handler = parseFile },
            { .name = "generate", .handler = generate, .takesFunctions = false },
            { .name = "generateFile", .handler = generateFile, .failureValue = false, .takesFunctions = false },
        },
    };
    return module;
}
