#pragma once

#include "Platform/Base/FileDescriptor.h"

#include <dirent.h>
#include <memory>
#include <optional>
#include <QByteArray>
#include <QString>

/// The entries of an open folder, hidden ones included, in the order of the file system. Names are
/// bytes here, since not each of them is readable text.
class FolderReader {
public:
    enum class LastLink { Follow, Refuse };
    /// Throws a FileError.
    explicit FolderReader(const QString& path, LastLink lastLink = LastLink::Follow);
    /// A folder inside another one; throws a SystemError when it is none, or a link.
    FolderReader(const FolderReader& parent, const QByteArray& name);

    std::optional<QByteArray> next();
    /// For system calls relative to this folder.
    int number() const;

private:
    void open(FileDescriptor folder);

    struct Close {
        void operator()(DIR* folder) const { ::closedir(folder); }
    };
    std::unique_ptr<DIR, Close> m_folder;
};
