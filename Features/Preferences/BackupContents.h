#pragma once

#include "Features/Preferences/BackupRecord.h"

#include <QStringList>

/// A backup as it lies in a folder, where a sync program may still be at work.
class BackupContents {
public:
    explicit BackupContents(QString folder);

    /// Neither a database nor any other file.
    bool isEmpty() const;
    /// Every backup has another one. Empty as long as there is no database.
    QString identity() const { return m_identity; }
    static QString identityOf(const QByteArray& database);
    /// Empty when the backup doesn't tell.
    QString computer() const;
    QDateTime date() const;

    /// Is all of it there, and nothing else but hidden files?
    bool isAsMade() const;
    /// Names what hasn't arrived, or not in the state in which it was backed up.
    QStringList missing() const;
    /// Takes away what was never backed up, such as half-written files and copies of those that two
    /// computers have changed. Puts in the empty folders, which some sync programs leave out.
    void tidy() const;

private:
    /// Reads all of the files, once.
    const BackupRecord::Items& present() const;
    QStringList pluginsWithoutFolder() const;
    void removeForeignItems() const;
    void makeEmptyFolders() const;

    const QString m_folder;
    QString m_identity;
    /// Only that of a database that has arrived whole.
    std::optional<BackupRecord> m_record;
    bool m_isDatabaseWhole = false;
    /// Folders in `Plugins` that the database names.
    QStringList m_plugins;
    mutable std::optional<BackupRecord::Items> m_present;
};
