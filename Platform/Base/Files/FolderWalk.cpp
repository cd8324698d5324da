/*
 * Walks a tree by descriptors, each opened relative to the one before. enter() remembers the
 * device, inode and path of the folder it leaves, and leave() takes the newest of these back after
 * comparing it with what ".." leads to. Each leave() therefore needs an enter() before it.
 */
#include "Platform/Base/Files/FolderWalk.h"

#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/FolderReader.h"
#include "Platform/Base/Files/PathBytes.h"

#include <algorithm>
#include <fcntl.h>
#include <sys/stat.h>

namespace {

// O_PATH asks for no right to read the folder, which only names() needs.
constexpr int folderFlags = O_PATH | O_DIRECTORY | O_CLOEXEC;

}

FolderWalk::FolderWalk(const QString& folder)
    : m_folder(open(pathBytes(folder).constData(), folderFlags))
    , m_path(folder)
{
    if (!m_folder)
        fail(".");
}

void FolderWalk::enter(const QByteArray& name)
{
    struct stat info;
    FileDescriptor inner(openat(number(), name.constData(), folderFlags | O_NOFOLLOW));
    // The outer folder is examined here, not the inner one: leave() compares with it.
    if (!inner || fstat(number(), &info) != 0)
        fail(name);
    m_above.push_back({ info.st_dev, info.st_ino, m_path });
    m_path += '/' + pathText(name);
    m_folder = std::move(inner);
}

void FolderWalk::leave()
{
    FileDescriptor outer(openat(number(), "..", folderFlags));
    struct stat info;
    if (!outer || fstat(outer.number(), &info) != 0)
        fail("..");
    const auto& expected = m_above.back();
    // Somebody has moved the folder to another place.
    if (info.st_dev != expected.device || info.st_ino != expected.inode)
        fail(".", ESTALE);
    m_folder = std::move(outer);
    m_path = expected.path;
    m_above.pop_back();
}

std::vector<QByteArray> FolderWalk::names() const
{
    // An O_PATH descriptor can't be read, so the folder is opened once more through itself.
    constexpr int readingFlags = O_RDONLY | O_DIRECTORY | O_CLOEXEC;
    FolderReader reader(FileDescriptor(openat(number(), ".", readingFlags)), m_path);
    std::vector<QByteArray> names;
    while (auto name = reader.next())
        names.push_back(std::move(*name));
    std::ranges::sort(names);
    return names;
}

void FolderWalk::fail(const QByteArray& name, int systemError) const
{
    const auto path = name == "." ? m_path : m_path + '/' + pathText(name);
    throw FileError::fromSystem(FileError::Access::Reading, systemError, path);
}
