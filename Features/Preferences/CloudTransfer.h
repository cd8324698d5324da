#pragma once

#include <chrono>
#include <functional>
#include <QStringList>

class LeavableWork;

/// Waits for a sync program to bring items into the cloud folder or out of it.
class CloudTransfer {
public:
    using Progress = std::function<void(const QString& text)>;
    struct Times {
        /// Between two looks at a file.
        std::chrono::milliseconds pause { 300 };
        /// For one file.
        std::chrono::milliseconds limit { 180'000 };
    };

    CloudTransfer(Progress progress, Times times, LeavableWork& work);

    // The cloud folder may not have answered for so long that nobody waits any more. These throw
    // then, so that the rest changes nothing.
    void requireWaiter() const;
    /// For the last of them: the rest has no need of the cloud folder.
    void leaveCloud() const;

    /// For these items in the folder. Throws a CloudStorageError when a file takes too long or
    /// vanishes.
    void waitForUpload(const QString& folder, const QStringList& names) const;
    /// The same for a download; false when the cloud doesn't have the item. The label names it for
    /// the user.
    bool ensureDownloaded(const QString& item, const QString& label) const;

    /// A file that isn't here yet may be represented by a hidden one.
    static QString placeholder(const QString& item);

private:
    static QStringList filesOf(const QString& item);
    /// Is it here, or will it come?
    static bool isAnnounced(const QString& item);
    /// False when that never happens.
    bool waitFor(const QString& item, const std::function<bool()>& condition) const;

    const Progress m_progress;
    const Times m_times;
    LeavableWork& m_work;
};
