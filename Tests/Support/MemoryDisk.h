#pragma once

#include "Platform/Base/Files/PathBytes.h"

#include <QTemporaryDir>
#include <sys/mount.h>

/// A disk of its own, as small as the options of `tmpfs` make it. Only root can have one.
class MemoryDisk {
public:
    explicit MemoryDisk(const char* options = nullptr)
        : m_isMounted(mountWith(0, options))
    {
    }
    ~MemoryDisk()
    {
        if (m_isMounted)
            umount2(pathBytes(path()).constData(), MNT_DETACH);
    }
    Q_DISABLE_COPY_MOVE(MemoryDisk)

    bool isMounted() const { return m_isMounted; }
    QString path() const { return m_folder.path(); }
    QString path(const QString& name) const { return m_folder.filePath(name); }

    bool resize(const char* options) { return mountWith(MS_REMOUNT, options); }
    bool protect() { return mountWith(MS_REMOUNT | MS_RDONLY, nullptr); }

private:
    bool mountWith(unsigned long flags, const char* options) const
    {
        return mount("disk", pathBytes(path()).constData(), "tmpfs", flags, options) == 0;
    }

    const QTemporaryDir m_folder;
    const bool m_isMounted;
};
