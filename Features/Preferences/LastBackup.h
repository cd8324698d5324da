#pragma once

#include "Features/Preferences/BackupMaker.h"

#include <optional>
#include <QDateTime>
#include <QStringList>

namespace SQLite {
class Database;
}

/// What this computer remembers of its backups. It lies in the database: a restore exchanges it
/// with the menus, and whoever loses these knows of no backup.
struct LastBackup {
    /// The one that was made or restored last. See BackupContents. Empty when only a part of one
    /// was restored.
    QString identity;
    /// The digest of what this computer had then, also with a part. Empty when nobody knows.
    QString configuration;
    /// When it was made.
    std::optional<QDateTime> madeAt;
    /// Those that this computer has made, in whatever folder, and that its next one replaces. When
    /// the home folder was copied, or belongs to two systems, also those of the other one.
    QStringList own;
    /// The one of which only a part was restored.
    QString part;
    /// The digest of what the last restore has put in place, also when that was what an earlier one
    /// had replaced. With plugins' data left out, since they write in it when they are loaded.
    QString restored;
    QDateTime restoredAt;
    /// The backups that were in the folder then, and the one that this computer has made since.
    QStringList seen;

    /// Notes the digest of what a restore has just put in place, beside these backups.
    void noteRestore(const QString& digest, const QStringList& backups);

    static LastBackup stored();
    void store() const;
    /// In the database of a backup this is what was there before it.
    static std::optional<LastBackup> in(SQLite::Database& database);
    void storeIn(SQLite::Database& database) const;

    /// For the user.
    static QString describe(const BackupMaker& maker, const QDateTime& date);
};
