#include "Features/Preferences/ConfigurationDigest.h"

#include "Core/Data/AppDatabase.h"
#include "Core/Data/Preferences.h"
#include "Core/Data/Sql.h"
#include "Features/Preferences/BackupRecord.h"
#include "Platform/Base/Values/Digest.h"

#include <QDataStream>
#include <QFileInfo>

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

void writeRows(QDataStream& stream, SQLite::Database& database, const QString& table)
{
    SQLite::Statement rows(database, "SELECT * FROM \"" + table.toStdString() + '"');
    while (rows.executeStep()) {
        // The first backup changes it.
        if (Sql::value<QString>(rows, 0) == Preferences::hasNoBackup.key)
            continue;
        for (int column = 0; column < rows.getColumnCount(); ++column)
            stream << Sql::value<std::optional<QString>>(rows, column).value_or(QString());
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

}

QString configurationDigest(const QStringList& folders)
{
    QByteArray contents;
    QDataStream stream(&contents, QIODevice::WriteOnly);
    AppDatabase::shared().read([&](SQLite::Database& database) {
        for (const auto& table : tablesIn(database)) {
            stream << table;
            writeRows(stream, database, table);
        }
    });
    for (const auto& folder : folders)
        writeFiles(stream, folder);
    return QString::fromLatin1(Digest::of(contents).toHex());
}
