#pragma once

#include "Features/Preferences/BackupMaker.h"
#include "Features/Preferences/BackupRecord.h"

#include <exception>
#include <QStringList>

/// A backup as it lies in a folder, where a sync program may still be at work.
class BackupContents {
public:
    /// The database is called the same everywhere.
    static QString databaseName();
    /// What a backup holds beside the database, as it lies on this computer.
    static QStringList localFolders();
    /// Those that change only when the user does something. Plugins write in the other one.
    static QStringList foldersOfUser();
    /// The user may have moved a folder to another disk and left a link. Throws while that disk is
    /// away: a backup would lack all of it.
    static QString placeOf(const QString& folder);
    /// The folder and the links that stand for a part of it: the templates may have been moved
    /// alone, and one of them may be a document that lies elsewhere. Throws while its disk is away.
    static QStringList partsOf(const QString& folder);
    /// Copies such an item to a backup or from one. Others go on writing in it: a copy that misses
    /// a file begins anew. Links that something else replaces may be missing: sticks hold none.
    static void copyItem(
        const QString& source, const QString& destination, const QStringList& replacedLinks = {});
    /// The same with what lies behind the links of its parts, for other computers.
    static void copyWithParts(const QString& folder, const QString& copy);
    /// Sync programs leave out what not every cloud can call by its name, and some of them hidden
    /// files: the backup would never be complete elsewhere. A restore gives all of them the names
    /// in the record.
    static void givePortableNames(const QString& folder, const BackupRecord::Items& items);
    /// Does this computer have files whose own names sticks refuse?
    static bool needPortableNames();
    /// How much room a backup of this computer would take.
    static qint64 localSize();

    explicit BackupContents(QString folder);

    /// Neither a database nor any other file.
    bool isEmpty() const;
    /// Every backup has another one, unless it holds the same as the one that it replaces. Empty as
    /// long as there is no database.
    QString identity() const { return m_identity; }
    /// Has the database arrived, and undamaged?
    bool hasMenus() const { return m_isDatabaseWhole && m_isDatabaseReadable; }
    /// Why the disk couldn't give the database, which may be sound.
    const std::exception_ptr& diskFailure() const { return m_diskFailure; }
    /// A sync program keeps the database of one of two backups under another name.
    static bool isConflictingDatabase(const QString& file);
    /// Empty when the backup doesn't tell.
    BackupMaker maker() const;
    /// The login name of the one who has put it there, if that is somebody else on this computer.
    QString otherUser() const;
    /// `placesOfUser()` there, if it tells.
    QStringList places() const { return m_record ? m_record->places : QStringList(); }
    QDateTime date() const;
    /// See BackupRecord.
    QDateTime order() const { return m_record ? m_record->order : date(); }
    /// How much room it takes when all of it is there.
    qint64 size() const;

    /// Names what hasn't arrived, or not in the state in which it was backed up.
    QStringList missing() const;
    /// Removes the links that lead out of the backup's folders, and names them: whoever writes into
    /// such a file would change another one of the user's. What this computer has in the same place
    /// already stays.
    QStringList removeLinksToOutside() const;
    /// Leaves only what is as it was backed up. A sync program may have mixed two backups, and
    /// would take files of the other one for newer ones where this one is whole.
    void removeChanged() const;
    /// Brings a backup that has a record into the state in which it was made. Empty folders and
    /// links, which some sync programs leave out, are made, and what was never backed up goes.
    void tidy() const;
    /// For one that is incomplete even so: adds what this computer has of plugins and their data
    /// just as it was backed up, and its templates and pictures of which not all has arrived.
    void takeFromHere() const;

private:
    /// Looks at all of the files, once.
    const BackupRecord::Items& present() const;
    /// Beside those with portable names: some sync programs write the letters in another way, "ü"
    /// as one character, where it was an "u" with dots.
    void findRenamed(BackupRecord::Items& items) const;
    /// Until it has its name of the record back.
    QString presentPath(const QString& item) const;
    void giveRecordedNames() const;
    QStringList pluginsWithoutFolder() const;
    /// Those of the record that aren't in their place.
    QStringList changedFiles() const;
    QStringList absentFoldersAndLinks() const;
    void removeForeignItems() const;
    void makeAbsentFoldersAndLinks(bool isComplete) const;
    void giveRecordedPermissions() const;

    const QString m_folder;
    QString m_identity;
    /// Only that of a database that has arrived whole.
    std::optional<BackupRecord> m_record;
    bool m_isDatabaseWhole = false;
    bool m_isDatabaseReadable = false;
    std::exception_ptr m_diskFailure;
    /// Folders in `Plugins` that the database names.
    QStringList m_plugins;
    mutable std::optional<BackupRecord::Items> m_present;
    /// Their present paths, by those in the record.
    mutable QMap<QString, QString> m_renamed;
};
