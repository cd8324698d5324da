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
    /// An earlier version makes none. But it may have restored a sealed database, and back that up
    /// with what this said: a record counts only below an intact seal.
    enum class Seal { None, Intact, Broken };
    /// Broken when only a part of the database has arrived.
    static Seal sealOf(const QByteArray& database);
    static std::optional<BackupRecord> read(SQLite::Database& database);
    /// The database is then one like any other.
    static void remove(const QString& database);
};
