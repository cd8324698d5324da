#pragma once

#include "Platform/Base/Queues/Rx.h"
#include "Platform/Base/Service.h"

#include <atomic>
#include <QElapsedTimer>
#include <QString>

/// The folder that a sync program keeps in step with other computers. The user picks it.
///
/// It may lie on a share that doesn't answer, so nothing here looks at it on the main thread.
class CloudFolder : public Service<CloudFolder> {
public:
    /// Empty as long as none is picked.
    virtual QString path() const;
    /// Throws when that can't be stored.
    void pick(const QString& path);

    /// What the last look has found; changes arrive on the main thread.
    RxStateProjection<bool> isAvailable() const { return m_isAvailable.projection(); }
    RxStateProjection<bool> isWritable() const { return m_isWritable.projection(); }
    /// False until the first look at the folder has ended: a disk that has to wake up isn't missing.
    RxStateProjection<bool> isKnown() const { return m_isKnown.projection(); }
    /// Looks in the background. A folder that leaves the look without an answer counts as missing.
    /// On the main thread.
    void look();
    /// Waits for the answer: never on the main thread.
    virtual bool isThere() const;
    virtual bool canWrite() const;

    // Of a file in it. A plain folder tells nothing of its sync program: what is there, and can be
    // read, counts as complete on both sides.
    virtual bool isUploaded(const QString& file) const;
    virtual bool isDownloaded(const QString& file) const;
    virtual void startDownload(const QString& /*item*/) { }

    static CloudFolder& real();

private:
    RxState<bool> m_isAvailable;
    RxState<bool> m_isWritable;
    RxState<bool> m_isKnown;
    std::atomic<bool> m_isLooking = false;
    QElapsedTimer m_lastLook;
};
