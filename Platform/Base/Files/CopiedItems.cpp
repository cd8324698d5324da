/*
 * Remembers a hash for each item that was copied and later walks the original again, comparing.
 * The walk goes through open folders while the hashes use the path at copying time, so a renamed
 * original still matches.
 */
#include "Platform/Base/Files/CopiedItems.h"

#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/FolderReader.h"
#include "Platform/Base/Files/PathBytes.h"

#include <cerrno>
#include <fcntl.h>
#include <QHashFunctions>

namespace {

size_t fingerprint(const QString& path, const struct stat& item)
{
    const auto kind = item.st_mode & S_IFMT;
    // Of a folder the items in it tell more.
    if (kind == S_IFDIR)
        return qHashMulti(0, path, kind);
    return qHashMulti(0, path, kind, item.st_size, item.st_mtim.tv_sec, item.st_mtim.tv_nsec);
}

}

int latestStat(int folder, const char* name, struct stat* item, int flags)
{
    struct statx latest;
    // The result isn't needed: the call makes the system fetch fresh attributes, which fstatat
    // then returns. A failure shows up there too.
    statx(folder, name, flags | AT_STATX_FORCE_SYNC, STATX_BASIC_STATS, &latest);
    return fstatat(folder, name, item, flags);
}

void CopiedItems::add(const QString& path, const struct stat& item)
{
    m_items.insert(fingerprint(path, item));
}

void CopiedItems::requireUnchanged(int folder, const QByteArray& name, const QString& path) const
{
    const auto fail = [&](int systemError) {
        throw FileError::fromSystem(FileError::Access::Writing, systemError, path);
    };
    struct stat item;
    // What has just gone from a folder is a change of it.
    if (latestStat(folder, name.constData(), &item, AT_SYMLINK_NOFOLLOW) != 0)
        fail(errno == ENOENT ? EINPROGRESS : errno);
    // A file that grew from 10 to 12 bytes has another hash, and one that was added after the copy
    // has none here; both end with the same error.
    if (!m_items.contains(fingerprint(path, item)))
        fail(EINPROGRESS);
    if (!S_ISDIR(item.st_mode))
        return;
    // Should a link have replaced the folder since the check above, O_NOFOLLOW makes the opening
    // fail instead of leading elsewhere.
    constexpr int flags = O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC;
    FolderReader reader(FileDescriptor(openat(folder, name.constData(), flags)), path);
    while (const auto child = reader.next())
        requireUnchanged(reader.number(), *child, path + '/' + pathText(*child));
}
