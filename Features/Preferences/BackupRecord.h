#pragma once

#include <optional>
#include <QDateTime>
#include <QMap>
#include <QSet>
#include <QString>

namespace SQLite {
class Database;
}

/// What the database of a backup tells of it: where and when it was made, and what lies beside the
/// database. A sync program brings the files of a folder one by one and in any order.
struct BackupRecord {
    struct Item {
        /// Of a file, or of the path that a link holds. A folder has none.
        QString digest;
        qint64 size = 0;
        /// Earlier versions haven't noted that.
        std::optional<bool> isExecutable {};
        /// Where a link leads, as it says. Earlier versions haven't noted that, either.
        QString destination {};

        bool isFolder() const { return digest.isEmpty(); }
        /// There is nothing in it that a sync program would have to bring.
        bool canBeMade() const { return isFolder() || !destination.isEmpty(); }
    };
    /// By the path in the backup.
    using Items = QMap<QString, Item>;

    QString computer;
    QDateTime date;
    Items items;
    /// Later than that of any backup that was there before. Between two of them the clock may have
    /// been set back.
    QDateTime order {};
    /// That of the one whose place this one took because it held the same. Other computers know it
    /// by that.
    QString identity {};
    /// `placesOfUser()` there. Earlier versions haven't noted them.
    QStringList places {};
    /// See BackupMaker.
    QString origin {};

    /// Others may take something away meanwhile. What nobody but the caller knows is read whole, or
    /// the failure is thrown: a restore removes what its record lacks.
    enum class Unreadable { PassedOver, Refused };
    static Items itemsIn(const QString& backup, const QStringList& folders,
        Unreadable unreadable = Unreadable::PassedOver);
    /// The same, but reads only files of these sizes. No item is listed with what the others get
    /// for a digest.
    static Items itemsIn(
        const QString& backup, const QStringList& folders, const QSet<qint64>& sizes);
    /// How much they take on a disk.
    static qint64 roomOf(const Items& items);

    /// Also seals the database, which nobody may change afterwards.
    void store(const QString& database) const;
    /// An earlier version makes none. But it may have restored a sealed database, and back that up
    /// with what this said: a record counts only below an intact seal.
    enum class Seal { None, Intact, Broken };
    /// Broken when only a part of the database has arrived.
    static Seal sealOf(const QByteArray& database);
    static std::optional<BackupRecord> read(SQLite::Database& database);
    /// The database is then one like any other.
    static void remove(const QString& database);
};
