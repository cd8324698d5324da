#pragma once

#include "Platform/Base/Queues/Disposable.h"
#include "Platform/Base/Service.h"

#include <functional>
#include <QString>
#include <QStringList>

/// Tells of changes to files and folders, and to everything below a folder. From any thread.
class FileWatcher : public Service<FileWatcher> {
public:
    /// What has happened to one item; at least one is true.
    struct Changes {
        bool isCreated = false;
        bool isRemoved = false;
        bool isModified = false;
        bool isRenamed = false;
        /// Rights, owner or dates.
        bool hasNewAttributes = false;

        Changes& operator|=(const Changes& other);
    };
    /// Runs on a thread of the watcher's own, one call after the other. One may still come
    /// while the watch ends.
    using Handler = std::function<void(const QString& path, const Changes& changes)>;

    /// The first event after a quiet spell comes at once, later ones are gathered for half a
    /// second. Throws when the system can't watch that much, or the user may not read it.
    virtual Disposable watch(const QString& path, Handler handler) = 0;

    static FileWatcher& real();
};
