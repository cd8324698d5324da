#pragma once

#include "Platform/Base/Files/FileDescriptor.h"

#include <cerrno>
#include <QByteArray>
#include <QString>
#include <sys/types.h>
#include <vector>

/// The place of a walk through a tree of folders. No step leads through a link, whatever somebody
/// swaps meanwhile, and only the innermost folder is open, however deep the tree is. Failures are
/// thrown as FileError.
class FolderWalk {
public:
    explicit FolderWalk(const QString& folder);

    void enter(const QByteArray& name);
    /// Back to the folder from which the walk came.
    void leave();

    /// For system calls relative to this folder.
    int number() const { return m_folder.number(); }
    /// Sorted, hidden ones included.
    std::vector<QByteArray> names() const;
    /// Tells of a system call that failed for an item of this folder.
    [[noreturn]] void fail(const QByteArray& name, int systemError = errno) const;

private:
    struct Above {
        dev_t device;
        ino_t inode;
        QString path;
    };
    FileDescriptor m_folder;
    QString m_path;
    std::vector<Above> m_above;
};
