#pragma once

#include "Features/Preferences/BackupThinning.h"
#include "Platform/Base/Files/FileLock.h"

#include <chrono>
#include <optional>
#include <QDateTime>
#include <QList>
#include <QStringList>

/// The backups in the program's part of the cloud folder, one of each computer.
///
/// `Documents` holds the one that was made last. A sync program brings its files one by one, and
/// mixes those of two computers. So each backup also lies in a folder of its own, below `Backups`.
/// Nobody else changes anything in there. A computer that makes a new one moves its old one to
/// `Earlier`, where it waits for users who want it back, and leaves those of others alone. One that
/// holds the same takes the place of the old one.
class CloudBackups {
public:
    struct Backup {
        /// See BackupContents.
        QString identity;
        QString folder;
        BackupMaker maker;
        QDateTime date;
        /// False while the database arrives, and when it is damaged.
        bool hasMenus = false;
        /// See BackupRecord.
        QDateTime order {};
        std::exception_ptr diskFailure {};
        /// See BackupContents.
        QString otherUser {};
    };

    explicit CloudBackups(QString folder);

    QString documents() const { return m_folder + "/Documents"; }
    /// Has a backup been made here? Menus that somebody has copied to documents of their own are
    /// none: the next backup would take the place of these documents.
    bool isInUse() const;
    /// Has another user of the computer made it, and keeps this one from replacing anything there?
    bool isClosed() const;
    /// Makes the folders, and ends a replacement that was cut short.
    void prepare() const;
    /// The newest first.
    QList<Backup> all() const;
    /// Those that were replaced, the newest first.
    QList<Backup> earlier() const;
    /// Also among the earlier ones.
    bool has(const QString& identity) const;
    /// Where all of it is or, while it arrives, most.
    QString fullestFolder(const Backup& backup) const;

    /// Keeps the other computers from exchanging the backup, unless the share knows no locks or one
    /// of them has stopped in the middle.
    std::optional<FileLock> takeTurn(std::chrono::milliseconds limit) const;

    /// Where a new backup is collected.
    QString incomingFolder() const { return workingFolder(".new"); }
    /// For a new backup earlier ones go, if that makes room enough.
    void makeRoom(qint64 size) const;
    /// Adds the one in the incoming folder, and sets the old ones aside. Answers those that were
    /// there. One with the same identity gives way. Whatever interrupts it, these or the new one
    /// are whole.
    QStringList replace(const QStringList& old, const QString& newIdentity) const;
    /// Has it arrived whole in its own folder? Also among the earlier ones.
    bool isWhole(const QString& identity) const;
    bool isWholeInDocuments(const QString& identity) const;

private:
    QString separateFolders() const { return m_folder + "/Backups"; }
    QStringList separateNames() const { return namesIn(separateFolders()); }
    // What lies behind a link is no part of a backup, but something of the user's that would be
    // moved to the cloud or removed.
    static QStringList namesIn(const QString& folder);
    void makeFolder(const QString& folder) const;
    static bool isWhole(const QString& folder, const QString& identity);
    QString workingFolder(const QString& name) const;
    /// Holds a complete new backup until it has taken the place of the old one in `Documents`, and
    /// then the old one.
    QString exchangeFolder() const { return workingFolder(".exchange"); }
    /// In one step: a part of it would pass for one that arrives.
    void remove(const QString& folder) const;
    void putInDocuments(const QString& newBackup) const;
    void finishExchange() const;
    /// Most also lie in a folder of their own. One of an earlier version doesn't.
    void keepReplaced(const QString& aside) const;
    void removeAbandoned() const;

    // CloudBackups+Earlier.cpp
    QString earlierFolders() const { return m_folder + "/Earlier"; }
    QStringList earlierNames() const;
    /// Some sync programs bring back what was moved there, as if it were still the last one. The
    /// last one of another computer may lie there, too, if it was replaced while it arrived.
    bool isReplaced(const QString& identity, const QList<Backup>& present) const;
    static QList<BackupThinning::Copy> copiesIn(const QString& folders);
    /// False when it stays where it is.
    bool setAside(const QString& folder, const QString& identity) const;
    void thinOut() const;

    const QString m_folder;
};
