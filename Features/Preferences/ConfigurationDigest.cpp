#include "Features/Preferences/ConfigurationDigest.h"

#include "Core/Data/AppDatabase.h"
#include "Core/Data/Sql.h"
#include "Core/Data/StoredTexts.h"
#include "Features/Preferences/BackupRecord.h"
#include "Platform/Base/Values/Digest.h"

#include <QDataStream>
#include <QFileInfo>
#include <QHash>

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

void writeRows(QDataStream& stream, SQLite::Database& database, const QString& table)
{
    const auto places = table == "menu_items" ? placesOfItems(database) : QHash<QString, QString>();
    SQLite::Statement rows(database, "SELECT * FROM \"" + table.toStdString() + "\" ORDER BY 1");
    while (rows.executeStep()) {
        // Each backup changes it.
        if (Sql::value<QString>(rows, 0) == BackupNote::key)
            continue;
        for (int column = 0; column < rows.getColumnCount(); ++column) {
            const auto text = Sql::value<std::optional<QString>>(rows, column).value_or(QString());
            const std::string_view name = rows.getColumnName(column);
            stream << (name == "id" || name == "parent_menu_id" ? places.value(text, text) : text);
        }
    }
}

void writeTables(QDataStream& stream, SQLite::Database& database)
{
    for (const auto& table : tablesIn(database)) {
        stream << table;
        writeRows(stream, database, table);
    }
}

void writeFiles(QDataStream& stream, const QString& folder)
{
    // The user may have moved it to another disk and left a link.
    const QFileInfo place(QFileInfo(folder).canonicalFilePath());
    if (!place.isDir())
        return;
    const auto items = BackupRecord::itemsIn(place.path(), { place.fileName() });
    for (auto item = items.cbegin(); item != items.cend(); ++item) {
        // The program makes a plugin's folder when it looks into it. "-shm" lies beside a plugin's
        // database, and every reader changes it, the backup too.
        if (!item->isFolder() && !item.key().endsWith("-shm"))
            stream << item.key() << item->digest;
    }
}

QString digestOf(const QStringList& folders, const std::function<void(QDataStream&)>& writeDatabase)
{
    QByteArray contents;
    QDataStream stream(&contents, QIODevice::WriteOnly);
    writeDatabase(stream);
    for (const auto& folder : folders)
        writeFiles(stream, folder);
    return QString::fromLatin1(Digest::of(contents).toHex());
}

}

QString configurationDigest(const QStringList& folders)
{
    return digestOf(folders, [](QDataStream& stream) {
        AppDatabase::shared().read(
            [&](SQLite::Database& database) { writeTables(stream, database); });
    });
}

QString configurationDigest(SQLite::Database& database, const QStringList& folders)
{
    return digestOf(folders, [&](QDataStream& stream) { writeTables(stream, database); });
}
