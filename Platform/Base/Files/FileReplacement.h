#pragma once

#include "Platform/Base/Files/FileDescriptor.h"
#include "Platform/Base/Files/HiddenItem.h"

#include <optional>
#include <QByteArray>
#include <QString>

/// A new version of a file. It is written beside the old one and takes its place when complete;
/// dropped before that, it leaves no trace. One that was killed with its process goes at the next
/// start.
class FileReplacement {
public:
    /// What a link at the path means: the file behind it, or an item to put the new file in
    /// place of. As root only the second is safe where others can write.
    enum class Links { Followed, Replaced };
    /// What becomes of an old file that the user may not write.
    enum class WriteProtected { Refused, Replaced };

    /// An existing file keeps its mode, owner and tags. A new one has at most this mode, as far as
    /// its folder and the user's mask allow. Throws a FileError, also when a folder lies there.
    explicit FileReplacement(const QString& path, int newFileMode = 0666,
        Links links = Links::Followed, WriteProtected old = WriteProtected::Refused);
    ~FileReplacement();
    FileReplacement(const FileReplacement&) = delete;
    FileReplacement& operator=(const FileReplacement&) = delete;

    void write(const char* bytes, qsizetype count);
    /// Whether what was written must be on the disk first: a power failure can leave the file
    /// empty.
    enum class Disk { Awaited, LeftToItself };
    /// Puts the new file in place.
    void finish(Disk disk = Disk::Awaited);

    int descriptor() const { return m_file.number(); }

private:
    [[noreturn]] void fail(int systemError) const;

    const QString m_path;
    FileDescriptor m_folder;
    /// In that folder.
    QByteArray m_name;
    std::optional<HiddenItem> m_incomplete;
    FileDescriptor m_file;
    std::optional<int> m_oldMode;
    bool m_keepsOwner = false;
    uint m_owner = 0;
    uint m_group = 0;
};

/// Replaces a file of the program's own, also when it's write-protected: some sync programs and
/// disks leave it so. What belongs to the user goes through `Files::replaceContents`.
void replaceOwnFile(const QString& path, const QByteArray& contents, int newFileMode = 0644,
    FileReplacement::Disk disk = FileReplacement::Disk::Awaited);
