#pragma once

#include "Features/Preferences/CloudBackups.h"

#include <vector>

/// The program's parts of the cloud folder that the user has picked. Nearly always it is one. Users
/// of a computer who can't replace anything in that of another one have their own beside it. Reads
/// the folder at each call, so never on the main thread.
class CloudParts {
public:
    using Backups = QList<CloudBackups::Backup>;

    CloudParts();

    /// People who look for their backup also pick the folder in which it lies.
    static QString cloudFolderFor(const QString& picked);
    /// Whose backups in the folder they are that this account may not use. Empty when it isn't
    /// because of that.
    static QString textOfOwner(const QString& folder);
    /// The same of parts that nobody else on this computer has made, which are probably the user's.
    QString textOfHidden() const;

    /// The folder of the part that this user's backups lie in. Perhaps there is none yet.
    QString own() const;
    /// The same for a new backup.
    QString ownForBackup() const;

    // In all parts that this user can read, each backup once. See CloudBackups.
    Backups all() const { return look(&CloudBackups::all); }
    Backups earlier() const { return look(&CloudBackups::earlier); }
    bool has(const QString& identity) const;
    bool isWhole(const QString& identity) const;
    QString fullestFolder(CloudBackups::Backup backup) const;

    /// Where one lies that hasn't arrived, or is damaged.
    QString documents() const { return readable().front().documents(); }

private:
    /// For a user who can't use that of another one.
    QString ofAccount() const;
    QStringList present() const;
    /// At least one.
    std::vector<CloudBackups> readable() const;
    Backups look(Backups (CloudBackups::*where)() const) const;

    const QString m_cloudFolder;
};
