/*
 * Boils the contents of a database down to one hex digest, which depends on the values in the rows
 * and not on how the file stores them. The tables go by name, and their rows by the first column,
 * into one buffer that is hashed at the end. Numbers of menu items are replaced by their places,
 * and rows that belong to this computer are left out.
 */
#include "Core/Data/DatabaseDigest.h"

#include "Core/Data/Preferences.h"
#include "Core/Data/Sql.h"
#include "Core/Data/StoredTexts.h"
#include "Platform/Base/Values/Digest.h"

#include <QDataStream>
#include <QHash>
#include <QIODevice>

namespace {

/// Finding the tables here, a new one can't be forgotten.
QStringList tablesIn(SQLite::Database& database)
{
    QStringList names;
    SQLite::Statement tables(database,
        "SELECT name FROM sqlite_master WHERE type = 'table' AND name NOT LIKE 'sqlite_%' "
        "ORDER BY name");
    while (tables.executeStep())
        names.append(Sql::value<QString>(tables, 0));
    return names;
}

/// By their numbers. A restore gives all items new ones, in the same order.
QHash<QString, QString> placesOfItems(SQLite::Database& database)
{
    QHash<QString, QString> places;
    SQLite::Statement numbers(database, "SELECT id FROM menu_items ORDER BY id");
    while (numbers.executeStep())
        places.insert(Sql::value<QString>(numbers, 0), QString::number(places.size()));
    return places;
}

/// Each backup changes the one, and no restore the other.
bool staysOnComputer(const QString& key)
{
    return key == BackupNote::key || preferencesOfThisComputer.contains(key);
}

void writeRows(QDataStream& stream, SQLite::Database& database, const QString& table)
{
    const auto places = table == "menu_items" ? placesOfItems(database) : QHash<QString, QString>();
    SQLite::Statement rows(database, "SELECT * FROM \"" + table.toStdString() + "\" ORDER BY 1");
    while (rows.executeStep()) {
        // The first column is compared in whichever table is being read.
        if (staysOnComputer(Sql::value<QString>(rows, 0)))
            continue;
        for (int column = 0; column < rows.getColumnCount(); ++column) {
            const auto text = Sql::value<std::optional<QString>>(rows, column).value_or(QString());
            const std::string_view name = rows.getColumnName(column);
            // Items 7, 9 and 12 become 0, 1 and 2, so a parent of 9 is written as 1. In other
            // tables the map is empty, and the text stays.
            stream << (name == "id" || name == "parent_menu_id" ? places.value(text, text) : text);
        }
    }
}

}

QString databaseDigest(SQLite::Database& database)
{
    QByteArray contents;
    QDataStream stream(&contents, QIODevice::WriteOnly);
    for (const auto& table : tablesIn(database)) {
        // With its name written, an empty table counts too.
        stream << table;
        writeRows(stream, database, table);
    }
    return QString::fromLatin1(Digest::of(contents).toHex());
}
