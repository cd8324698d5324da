#pragma once

#include <optional>
#include <QDateTime>
#include <QStringList>

namespace SQLite {
class Database;
}

/// What this computer remembers of the backup that it has made or restored last. It lies in the
/// database: a restore exchanges it with the menus, and whoever loses these knows of no backup.
struct LastBackup {
    /// See BackupContents.
    QString identity;
    /// The digest of what this computer had then, with a part only of what the user changes. Empty
    /// when nobody knows.
    QString configuration;
    /// The name of the one that has made it.
    QString computer;
    bool isRestored = false;
    /// Others that the next one may replace, too: earlier ones of these menus, or given up.
    QStringList replaceable;
    /// Those from which this one has come, on any computer; the newest first.
    QStringList predecessors;
    /// The one of which only a part was restored. With that this computer must not replace the
    /// whole.
    QString part;
    /// The program's part of the cloud folder in which it lies. Empty when nobody knows.
    QString folder;
    /// Those of the replaceable ones that have left this folder. When the menus of one are there
    /// again, somebody wants them back.
    QStringList gone;
    /// The replaceable one that lay only in `Documents`. A sync program may bring its own folder
    /// long after it was replaced there: then nobody has put it back.
    QString awaited;
    /// The one that still lay in the place of the restored one, which a sync program brings later.
    QString forerunner;
    /// The user has chosen a folder since, perhaps in order to restore. The next backup then
    /// replaces this one only after a question, unless it is just what this computer has.
    bool asksFirst = false;
    /// The digest of what the last restore has put in place, also when that was what an earlier one
    /// had replaced. With plugins' data left out, since they write in it when they are loaded.
    QString restored;
    QDateTime restoredAt;
    /// The backups that were in the folder then.
    QStringList seen;
    /// When the last one was made, as far as that was noted.
    std::optional<QDateTime> madeAt;
    /// False when only the first version of the program was here, which has noted nothing.
    bool isNoted = true;

    /// May the next one replace it?
    bool mayReplace(const QString& backup) const;
    /// Has this one come of these menus since? Not when the user has gone back to them from there.
    bool isContinuedBy(const QString& backup, const QStringList& itsPredecessors) const;
    /// Looks at these, that in `Documents` first, before such as may be replaced go.
    void noteAwaited(const QStringList& present, const QStringList& going);
    /// Looks which have gone, where only these are left.
    void noteGone(const QStringList& present);
    /// The predecessors of the next one.
    QStringList andPredecessors() const;
    /// Those that this computer may still replace when it has other menus.
    QStringList ownOnes() const;
    /// After a restore of other menus: what was known of the folder still holds.
    void keepFolder(const LastBackup& before);
    /// Notes what lies in the present folder, that in `Documents` first.
    void noteFolder(const QString& present, const QStringList& backups);
    /// Notes the digest of what a restore has just put in place, beside these backups.
    void noteRestore(const QString& digest, const QStringList& backups);

    static LastBackup stored();
    void store() const;
    /// In the database of a backup this is what was there before it.
    static std::optional<LastBackup> in(SQLite::Database& database);
    void storeIn(SQLite::Database& database) const;

    /// For the user.
    static QString describe(const QString& computer, const QDateTime& date);
};
