#pragma once

#include "Platform/Base/Files/FileDescriptor.h"

#include <dirent.h>
#include <memory>
#include <optional>
#include <QByteArray>
#include <QString>

/// The entries of an open folder, hidden ones included, in the order of the file system. Names are
/// bytes here, since not each of them is readable text. Failures are thrown as FileError.
class FolderReader {
public:
    enum class LastLink { Follow, Refuse };
    explicit FolderReader(const QString& path, LastLink lastLink = LastLink::Follow);
    /// A folder inside another one; fails when it is none, or a link.
    FolderReader(const FolderReader& parent, const QByteArray& name);
    /// An open one; the path is for messages.
    FolderReader(FileDescriptor folder, QString path);

    std::optional<QByteArray> next();
    /// For system calls relative to this folder.
    int number() const;

private:
    [[noreturn]] void fail() const;

    struct Close {
        void operator()(DIR* folder) const { ::closedir(folder); }
    };
    const QString m_path;
    std::unique_ptr<DIR, Close> m_folder;
};
