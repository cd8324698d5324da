/*
 * Opens a folder by path or relative to an open one and hands out its names one by one. Both
 * constructors get a descriptor first and pass it to open(), which turns it into the stream that
 * next() reads.
 */
#include "Platform/Base/FolderReader.h"

#include "Platform/Base/FileManager.h"
#include "Platform/Base/SystemError.h"

#include <fcntl.h>
#include <QFile>

FolderReader::FolderReader(const QString& path, LastLink lastLink)
{
    const auto flags = lastLink == LastLink::Refuse ? O_NOFOLLOW : 0;
    FileDescriptor folder(
        ::open(QFile::encodeName(path).constData(), O_RDONLY | O_DIRECTORY | O_CLOEXEC | flags));
    if (!folder)
        throw FileError::fromSystem(FileError::Access::Reading, errno, path);
    open(std::move(folder));
}

FolderReader::FolderReader(const FolderReader& parent, const QByteArray& name)
{
    FileDescriptor folder(::openat(
        parent.number(), name.constData(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    if (!folder)
        throw SystemError();
    open(std::move(folder));
}

void FolderReader::open(FileDescriptor folder)
{
    m_folder.reset(::fdopendir(folder.number()));
    if (!m_folder)
        throw SystemError();
    // The stream owns the descriptor from here on and closes it. Before this, a failure leaves it
    // to the local object, so it is closed exactly once.
    folder.release();
}

std::optional<QByteArray> FolderReader::next()
{
    while (const auto* entry = ::readdir(m_folder.get())) {
        // Copied, because the next readdir may overwrite the entry.
        const QByteArray name(entry->d_name);
        if (name != "." && name != "..")
            return name;
    }
    return std::nullopt;
}

// Still owned by the stream: callers mustn't close it or use it after the reader is gone.
int FolderReader::number() const { return ::dirfd(m_folder.get()); }
