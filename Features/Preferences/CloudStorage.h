#pragma once

#include "Features/Preferences/CloudStorageError.h"
#include "Features/Preferences/CloudTransfer.h"
#include "Platform/Base/Queues/Outcome.h"
#include "Platform/Base/Queues/SerialQueue.h"

#include <atomic>
#include <optional>
#include <QDateTime>

/// Backs up menus, templates, plugins and settings to the cloud folder, and restores them. From any
/// thread; one backup or restore at a time, in the order of the calls.
class CloudStorage {
public:
    using Progress = CloudTransfer::Progress;
    /// Gets a CloudStorageError when it failed.
    using Completion = std::function<void(const Outcome<void>& outcome)>;
    enum class Upload { Awaited, LeftToItself };
    enum class AutoBackup { WhenDue, Now };

    static CloudStorage& shared();
    explicit CloudStorage(CloudTransfer::Times times = {});

    /// On the main thread what the last look at the folder has found.
    bool isAvailable() const;
    bool autoBackupEnabled() const;
    void setAutoBackupEnabled(bool enabled);
    /// Of the last successful one from here to this folder, or of the one that was restored since.
    std::optional<QDateTime> lastBackupAt() const;
    void setLastBackupAt(const std::optional<QDateTime>& date);

    /// Is there a backup, but none of these menus? It may be all that is left of those of another
    /// computer, or of a lost database. Looks at the disk.
    bool holdsOthersBackup() const;

    /// Backs up in the background when the user wants that, once a day.
    void autoBackupIfNeeded(AutoBackup when);

    // Both callbacks are called on the main queue, the second one once. Without a cloud folder it
    // is called before these return.
    void backup(Upload upload, const Progress& progress, const Completion& completion);
    void restore(const Progress& progress, const Completion& completion);

private:
    bool isAutoBackupDue() const;
    void run(CloudStorageError::Reason failure, const Progress& progress,
        const Completion& completion,
        const std::function<void(const QString& folder, const CloudTransfer& transfer)>& work);
    void makeBackup(const QString& folder, Upload upload, const Progress& progress,
        const CloudTransfer& transfer);

    const CloudTransfer::Times m_times;
    SerialQueue m_queue { "net.brenlow.Tevolta.pro.cloudStorage" };
    std::atomic<bool> m_autoBackupInFlight = false;
};
