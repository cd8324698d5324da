#pragma once

#include "Features/Preferences/CloudParts.h"
#include "Features/Preferences/CloudStorageError.h"
#include "Features/Preferences/CloudTransfer.h"
#include "Platform/Base/Queues/LeavableWork.h"
#include "Platform/Base/Queues/SerialQueue.h"

#include <atomic>
#include <optional>
#include <QDateTime>
#include <QMap>

/// Backs up menus, templates, plugins and settings to the cloud folder, and restores them. From any
/// thread; one backup or restore at a time, in the order of the calls.
class CloudStorage {
public:
    using Progress = CloudTransfer::Progress;
    /// Gets a CloudStorageError when it failed.
    using Completion = std::function<void(const Outcome<void>& outcome)>;
    struct Restored {
        /// This computer had just that already.
        bool wasPresent = false;
        /// The sync program hadn't brought the rest.
        bool isPart = false;
        /// Folders of the plugins that lack some of their own files.
        QStringList incompletePlugins;
        /// Their identifiers. See ConfigurationReplacement.
        QStringList switchedOffPlugins;
        /// Names what held links that lead elsewhere: these are left out. Empty when there were
        /// none.
        QString leftOutLinks;
        /// The same of files that this user may not read.
        QString unreadableFiles;
        /// Another user's variables for scripts are left out.
        bool hadOtherVariables = false;
        /// Titles. Somebody who can write in the folder may have put other work behind them.
        QStringList newItemsAsRoot;
        /// Titles. Their scripts write out folders of the other computer that lie elsewhere here.
        QStringList newScriptsForOtherFolders;
    };
    using RestoreCompletion = std::function<void(const Outcome<Restored>& restored)>;
    enum class Upload { Awaited, LeftToItself };
    enum class AutoBackup { WhenDue, Now };
    /// What to do when the sync program hasn't brought all of a backup.
    enum class Missing { Refused, LeftOut };

    static CloudStorage& shared();
    explicit CloudStorage(CloudTransfer::Times times = {});

    /// On the main thread what the last look at the folder has found.
    bool isAvailable() const;
    bool autoBackupEnabled() const;
    void setAutoBackupEnabled(bool enabled);
    /// For a folder that the user has picked. It may be the old one under another name.
    void changeFolder(const QString& path);
    /// Of the last successful one from here to this folder, or of the one that was restored since.
    std::optional<QDateTime> lastBackupAt() const;
    void setLastBackupAt(const std::optional<QDateTime>& date);
    /// When this computer last had nothing to back up. That may be long after the last backup,
    /// since the automatic one makes none as long as nothing changes.
    std::optional<QDateTime> lastCheckAt() const;
    /// Whether anything has changed since this computer has made or restored a backup.
    bool hasChanges() const;
    /// Does this computer have just what is in the backup of this identity?
    bool isPresent(const QString& identity) const;
    /// Has it at least all but what plugins write themselves?
    bool isUnchangedByUser(const QString& identity) const;
    /// Was the last restore less than an hour ago, with nothing changed since and this backup
    /// there? Whoever restores again regrets it, and wants back what it has replaced.
    bool isRestoreRegretted(const CloudBackups::Backup& newest) const;

    /// The newest first, one of each computer, and then those of other users. Reads the cloud
    /// folder.
    QList<CloudBackups::Backup> restorableBackups() const;
    /// Throws when a backup is there, but it or its disk can't be read: it must not pass for none.
    void requireReadableBackups() const;
    /// See CloudParts.
    QString textOfHidden() const { return look(&CloudParts::textOfHidden); }
    /// Those that newer ones have replaced in the cloud folder, and what this computer had before
    /// its restores. Both for `restore()`, the newest first, and without what it has now.
    QList<CloudBackups::Backup> earlierBackups() const;
    QList<CloudBackups::Backup> replacedConfigurations() const;
    /// Has the last backup left the folder, and isn't among the earlier ones there either? Reads
    /// the cloud folder.
    bool isLastBackupGone() const;
    /// Is it one that was restored, so that this computer may have made a later one?
    bool isLastBackupRestored() const;
    /// Why the automatic backup waits for the user, as a sentence.
    std::optional<QString> autoBackupObstacle() const;
    /// Was there none for days, or ever?
    bool isAutoBackupLate() const;
    /// The same when it has been tried, or can't be: the first one, or one after days without the
    /// computer, is about to be made.
    bool isAutoBackupFailing() const;

    /// Backs up changes in the background when the user wants that, once a day. See `backup()`.
    void autoBackupIfNeeded(AutoBackup when);

    /// For users who may be doing something else. A click leads to the settings of the backup.
    static void notify(const QString& title, const QString& text);

    // Both callbacks are called on the main queue, the second one once. Without a cloud folder it
    // is called before these return, unless a replaced configuration is to be restored.
    /// Replaces what this computer has backed up before, and leaves those of others alone.
    void backup(Upload upload, const Progress& progress, const Completion& completion);
    /// Without an identity, the newest one. Replaced configurations need no cloud folder.
    void restore(const Progress& progress, const RestoreCompletion& completion,
        Missing missing = Missing::Refused, const QString& identity = {});

private:
    // Keys of what is remembered between two runs of the program.
    static inline const QString lastBackupKey = QStringLiteral("TVLCloudLastBackupAt");
    static inline const QString lastCheckKey = QStringLiteral("TVLCloudLastCheckAt");
    static inline const QString obstacleKey = QStringLiteral("TVLCloudAutoBackupObstacle");
    static inline const QString toldKey = QStringLiteral("TVLCloudAutoBackupToldAt");
    static inline const QString lateFailureKey = QStringLiteral("TVLCloudAutoBackupLateFailure");

    void run(
        CloudStorageError::Reason failure, const Progress& progress, const Completion& completion,
        const std::function<void(const QString& folder, const CloudTransfer& transfer)>& work,
        const std::function<void()>& checkFirst = [] {});
    /// Tells of what fails in the log, and as a CloudStorageError.
    static void attempt(CloudStorageError::Reason failure, const std::function<void()>& work);
    /// A failure, too, when the cloud folder has stopped answering.
    Outcome<void> outcomeOf(const std::function<void(LeavableWork& attempt)>& work);
    /// Throws when the cloud folder doesn't answer.
    template <class Found> Found look(Found (CloudParts::*where)() const) const
    {
        const auto found = std::make_shared<LeavableWork>()->outcome(
            m_times.limit, [where] { return (CloudParts().*where)(); });
        if (!found)
            throw CloudStorageError(CloudStorageError::NotAnswering);
        return found->value();
    }

    // CloudStorage+Backup.cpp
    void makeBackup(const QString& folder, Upload upload, const Progress& progress,
        const CloudTransfer& transfer);

    // The automatic backup: CloudStorage+AutoBackup.cpp
    bool isAutoBackupDue() const;
    /// Sticks of one name are connected at the same place, and another one may be somebody else's:
    /// menus and passwords go there only when the user says so.
    void requireSameDisk() const;
    /// Does the folder hold just what this computer has?
    bool isBackedUp() const;
    void noteCheck();
    /// Most failures pass: a disk isn't connected, or a network is away. The user hears of the
    /// second one that is late.
    void noteFailure(const CloudStorageError& error);
    /// Tells the user, and again each week as long as something isn't backed up.
    void waitForUser(const QString& obstacle);

    // CloudStorage+Restore.cpp
    QStringList restorableIdentities() const;
    QString placeOf(const QString& identity) const;
    Restored restoreFromCloud(
        const CloudTransfer& transfer, Missing missing, const QString& identity);
    /// The folder of such a configuration. Empty when it is none.
    QString placeOfReplaced(const QString& identity) const;
    Restored restoreReplaced(const CloudTransfer& transfer, const QString& replaced);
    Restored goBackTo(const QString& replaced, const QStringList& present);
    void restoreWithoutCloud(const RestoreCompletion& completion, const QString& identity);

    const CloudTransfer::Times m_times;
    SerialQueue m_queue { "net.brenlow.Tevolta.pro.cloudStorage" };
    std::atomic<bool> m_autoBackupInFlight = false;
    /// By the cloud folder that doesn't answer, as long as that lasts. Belongs to the queue.
    QMap<QString, std::weak_ptr<LeavableWork>> m_leftBehind;
};
