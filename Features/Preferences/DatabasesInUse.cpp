#include "Features/Preferences/DatabasesInUse.h"

#include "Core/Data/AppPaths.h"
#include "Core/Data/DatabaseCopy.h"
#include "Core/Data/DatabaseFiles.h"
#include "Core/Plugins/TemporaryItem.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Values/UniqueId.h"

#include <QDirIterator>
#include <QFile>

namespace {

bool mayBeInUse(const QString& path)
{
    constexpr qsizetype modePlace = 18;
    constexpr char hasLog = 2;
    QFile file(path);
    const auto header = file.open(QIODevice::ReadOnly) ? file.read(modePlace + 1) : QByteArray();
    if (header.size() <= modePlace || !header.startsWith("SQLite format 3"))
        return false;
    // Whoever reads a database with a log leaves an empty one behind.
    return header[modePlace] != hasLog || Files::exists(path + "-wal");
}

QStringList databasesIn(const QString& folder)
{
    QStringList databases;
    QDirIterator files(
        folder, QDir::Files | QDir::Hidden | QDir::NoSymLinks, QDirIterator::Subdirectories);
    while (files.hasNext()) {
        const auto path = files.next();
        if (mayBeInUse(path))
            databases.append(path);
    }
    return databases;
}

}

void copyDatabasesInUse(const QString& folder, const QString& copy)
{
    for (const auto& database : databasesIn(copy)) {
        // Here on this disk: SQLite's locks don't work on every share.
        const TemporaryItem whole(AppPaths::tmpDirectory() + '/' + uniqueId());
        try {
            copyDatabase(folder + database.sliced(copy.size()), whole.path);
        } catch (const std::exception& error) {
            Log::warning("[CloudStorage] Copied like any file: ", database, ": ", error);
            continue;
        }
        Files::setPermissions(whole.path, Files::requiredAttributes(database).permissions);
        Files::remove(database);
        Files::copy(whole.path, database);
        for (const auto& companion : DatabaseFiles::companions) {
            if (Files::exists(database + companion))
                Files::remove(database + companion);
        }
    }
}
