/*
 * Opening by path or inside a parent ends in the constructor that turns a descriptor into a
 * directory stream. next() draws names from that stream one by one. Failures leave through fail(),
 * which needs errno still untouched.
 */
#include "Platform/Base/Files/FolderReader.h"

#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/PathBytes.h"

#include <cerrno>
#include <fcntl.h>

namespace {

constexpr int folderFlags = O_RDONLY | O_DIRECTORY | O_CLOEXEC;

}

FolderReader::FolderReader(const QString& path, LastLink lastLink)
    : FolderReader(FileDescriptor(::open(pathBytes(path).constData(),
                       folderFlags | (lastLink == LastLink::Refuse ? O_NOFOLLOW : 0))),
        path)
{
}

FolderReader::FolderReader(const FolderReader& parent, const QByteArray& name)
    : FolderReader(
        FileDescriptor(::openat(parent.number(), name.constData(), folderFlags | O_NOFOLLOW)),
        parent.m_path + '/' + pathText(name))
{
}

FolderReader::FolderReader(FileDescriptor folder, QString path)
    : m_path(std::move(path))
    , m_folder(folder ? ::fdopendir(folder.number()) : nullptr)
{
    if (!m_folder)
        fail();
    // The stream closes the descriptor from here on; two owners would close it twice.
    folder.release();
}

std::optional<QByteArray> FolderReader::next()
{
    while (true) {
        // readdir answers null both at the end and on failure; only errno, cleared beforehand,
        // tells which.
        errno = 0;
        const auto* entry = ::readdir(m_folder.get());
        if (!entry && errno != 0)
            fail();
        if (!entry)
            return std::nullopt;
        const QByteArray name(entry->d_name);
        if (name != "." && name != "..")
            return name;
    }
}

int FolderReader::number() const { return ::dirfd(m_folder.get()); }

void FolderReader::fail() const
{
    throw FileError::fromSystem(FileError::Access::Reading, errno, m_path);
}
