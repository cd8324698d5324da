#pragma once

#include <optional>
#include <QDateTime>
#include <QMap>
#include <QString>

namespace SQLite {
class Database;
}

/// What the database of a backup tells of it: where and when it was made, and what lies beside the
/// database. A sync program brings the files of a folder one by one and in any order.
struct BackupRecord {
    /// By the path in the backup: the digest of a file, or of the path that a link holds. Of a
    /// folder nothing.
    using Items = QMap<QString, QString>;

    QString computer;
    QDateTime date;
    Items items;

    static Items itemsIn(const QString& backup, const QStringList& folders);

    /// Also seals the database, which nobody may change afterwards.
    void store(const QString& database) const;
    /// Nothing in a backup of an earlier version.
    static std::optional<BackupRecord> read(SQLite::Database& database);
    /// False when it has another content than the one that was sealed.
    static bool isSealIntact(const QByteArray& database);
    /// The database is then one like any other.
    static void remove(const QString& database);
};
