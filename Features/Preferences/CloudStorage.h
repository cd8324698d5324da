#pragma once

#include "Features/Preferences/CloudStorageError.h"
#include "Features/Preferences/CloudTransfer.h"
#include "Platform/Base/Queues/Outcome.h"
#include "Platform/Base/Queues/SerialQueue.h"

#include <atomic>
#include <mutex>
#include <optional>
#include <QDateTime>

class BackupContents;

/// Backs up menus, templates, plugins and settings to the cloud folder, and restores them. From any
/// thread; one backup or restore at a time, in the order of the calls.
class CloudStorage {
public:
    using Progress = CloudTransfer::Progress;
    /// Gets a CloudStorageError when it failed.
    using Completion = std::function<void(const Outcome<void>& outcome)>;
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
    /// Of the last successful one from here to this folder, or of the one that was restored since.
    std::optional<QDateTime> lastBackupAt() const;
    /// Without a date, this computer also forgets which one that was.
    void setLastBackupAt(const std::optional<QDateTime>& date);

    /// Any but the one that this computer has made or restored last. It may be all that is left of
    /// the menus of another computer, or of a lost database.
    struct OthersBackup {
        QString identity;
        /// A sentence that tells whose it is.
        QString text;
        /// It was the own one, and may be again when the sync program has done its work.
        bool isUnsettled = false;
    };
    /// The one in the cloud folder. Reads it.
    std::optional<OthersBackup> othersBackup() const;
    /// A sentence about the one that this computer has made or restored last.
    std::optional<QString> lastBackupText() const;
    /// Why the automatic backup waits for the user, as a sentence.
    std::optional<QString> autoBackupObstacle() const;

    /// Backs up in the background when the user wants that, once a day. See `backup()`.
    void autoBackupIfNeeded(
        AutoBackup when, const std::optional<OthersBackup>& replaceable = std::nullopt);

    // Both callbacks are called on the main queue, the second one once. Without a cloud folder it
    // is called before these return.
    /// Replaces somebody else's backup only when it is this one, to which the user has agreed.
    void backup(Upload upload, const Progress& progress, const Completion& completion,
        const std::optional<OthersBackup>& replaceable = std::nullopt);
    void restore(
        const Progress& progress, const Completion& completion, Missing missing = Missing::Refused);

private:
    bool isAutoBackupDue() const;
    void run(CloudStorageError::Reason failure, const Progress& progress,
        const Completion& completion,
        const std::function<void(const QString& folder, const CloudTransfer& transfer)>& work);
    void makeBackup(const QString& folder, Upload upload, const Progress& progress,
        const CloudTransfer& transfer, const std::optional<OthersBackup>& replaceable);
    bool isOwn(const BackupContents& backup) const;
    bool isSettled(const BackupContents& backup) const;
    void remember(const QString& identity, const QString& computer);
    void refuseOthersBackup(const std::optional<OthersBackup>& replaceable) const;
    void waitForUser(const QString& obstacle);

    const CloudTransfer::Times m_times;
    SerialQueue m_queue { "net.brenlow.Tevolta.pro.cloudStorage" };
    std::atomic<bool> m_autoBackupInFlight = false;

    /// How the folder was found, and since when it has been like that.
    struct Finding {
        QByteArray state;
        std::chrono::steady_clock::time_point since;
    };
    mutable std::mutex m_findingMutex;
    mutable Finding m_finding;
};
