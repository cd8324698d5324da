#include "Features/Preferences/ConfigurationDigest.h"

#include "Core/Data/AppDatabase.h"
#include "Core/Data/DatabaseCopy.h"
#include "Core/Data/DatabaseDigest.h"
#include "Features/Preferences/BackupContents.h"
#include "Features/Preferences/BackupRecord.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Values/Digest.h"
#include "Platform/Base/Values/UniqueId.h"

#include <QDataStream>
#include <QFileInfo>
#include <sqlite3.h>

namespace {

QString digestOfFiles(const QString& folder)
{
    QByteArray contents;
    QDataStream stream(&contents, QIODevice::WriteOnly);
    const QFileInfo place(BackupContents::placeOf(folder));
    const auto items = place.exists() ? BackupRecord::itemsIn(place.path(), { place.fileName() })
                                      : BackupRecord::Items();
    for (auto item = items.cbegin(); item != items.cend(); ++item) {
        // The program makes a plugin's folder when it looks into it. "-shm" lies beside a plugin's
        // database, and every reader changes it, the backup too.
        if (!item->isFolder() && !item.key().endsWith("-shm"))
            stream << item.key() << item->digest;
    }
    return QString::fromLatin1(Digest::of(contents).toHex());
}

/// A damaged one may still serve the menus. But nobody could restore a backup of it, and whoever
/// restores an earlier one needs that, also when all menus are the same.
QString digestOfSound(SQLite::Database& database)
{
    const auto answer = database.execAndGet("PRAGMA quick_check").getString();
    if (answer != "ok")
        throw SQLite::Exception(answer, SQLITE_CORRUPT);
    return databaseDigest(database);
}

QString digestOfFiles(const QStringList& folders)
{
    QString digests;
    for (const auto& folder : folders) {
        for (const auto& part : BackupContents::partsOf(folder))
            digests += digestOfFiles(part);
    }
    return digests;
}

}

QString configurationDigest(const QStringList& folders)
{
    return AppDatabase::shared().read(digestOfSound) + digestOfFiles(folders);
}

QString digestForRestore(const QStringList& folders)
{
    try {
        return configurationDigest(folders);
    } catch (const std::exception& error) {
        Log::warning("[CloudStorage] The present configuration can't be compared: ", error);
        return uniqueId();
    }
}

QString digestOfCopy(const QString& copy, QStringList folders)
{
    for (auto& folder : folders)
        folder = copy + '/' + folder.section('/', -1);
    auto database = openCopy(copy + '/' + BackupContents::databaseName());
    return databaseDigest(database) + digestOfFiles(folders);
}
