#include "Platform/Base/Files/FileReplacement.h"

#include "Platform/Base/Files/DiskWait.h"
#include "Platform/Base/Files/ExtendedAttributesCopy.h"
#include "Platform/Base/Files/FileOwner.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Files/WritingError.h"
#include "Platform/Base/Files/WrittenFile.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <climits>
#include <fcntl.h>
#include <linux/posix_acl.h>
#include <linux/posix_acl_xattr.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

QByteArray folderOf(const QByteArray& path)
{
    const auto slash = path.lastIndexOf('/');
    return slash < 0 ? "./" : path.left(slash + 1);
}

/// Where writing to this path ends, also when nothing lies there yet. Empty for a ring of links.
QByteArray behindLinks(QByteArray path)
{
    constexpr int mostLinks = 40;
    for (int count = 0; count < mostLinks; ++count) {
        std::array<char, PATH_MAX> buffer;
        const auto length = readlink(path.constData(), buffer.data(), buffer.size());
        if (length < 0)
            return path;
        const QByteArray target(buffer.data(), length);
        path = target.startsWith('/') ? target : folderOf(path) + target;
    }
    return {};
}

/// When somebody else has replaced a file, its list of who may use it would leave out the old owner
/// and let in all of a new group.
void mendRules(int file, uint oldOwner, uint oldGroup)
{
    constexpr auto* name = "system.posix_acl_access";
    struct {
        posix_acl_xattr_header header;
        std::array<posix_acl_xattr_entry, 8000> entries;
    } list;
    struct stat info;
    const auto size = fgetxattr(file, name, &list, sizeof list - sizeof list.entries[0]);
    if (size <= 0 || fstat(file, &info) != 0 || info.st_uid == oldOwner)
        return;
    auto* const start = list.entries.begin();
    auto* end = start + (size_t(size) - sizeof list.header) / sizeof *start;
    // The new owner needs no entry any more.
    auto* place = std::find_if(start, end,
        [&](const auto& entry) { return entry.e_tag == ACL_USER && entry.e_id == info.st_uid; });
    if (place == end) {
        place = start + 1;
        std::move_backward(place, end, end + 1);
        ++end;
    }
    *place = { .e_tag = ACL_USER, .e_perm = start->e_perm, .e_id = oldOwner };
    // Who is in the new group has been one of all others, whose rights stand last.
    for (auto* entry = start; entry != end; ++entry) {
        if (entry->e_tag == ACL_GROUP_OBJ && info.st_gid != oldGroup)
            entry->e_perm = end[-1].e_perm;
    }
    fsetxattr(file, name, &list, sizeof list.header + size_t(end - start) * sizeof *start, 0);
}

}

FileReplacement::FileReplacement(
    const QString& path, int newFileMode, Links links, WriteProtected old)
    : m_path(path)
{
    const auto target = links == Links::Followed ? behindLinks(pathBytes(path)) : pathBytes(path);
    if (target.isEmpty())
        fail(path.isEmpty() ? ENOENT : ELOOP);
    // All that follows happens in this one folder, whatever somebody swaps on the way to it.
    const auto folder = folderOf(target);
    m_folder = FileDescriptor(open(folder.constData(), O_PATH | O_DIRECTORY | O_CLOEXEC));
    if (!m_folder)
        fail(errno);
    m_name = target.mid(target.lastIndexOf('/') + 1);
    if (m_name.isEmpty())
        fail(EISDIR);
    struct stat info;
    FileDescriptor oldFile;
    if (fstatat(m_folder.number(), m_name.constData(), &info, AT_SYMLINK_NOFOLLOW) == 0
        && !S_ISLNK(info.st_mode)) {
        if (!S_ISREG(info.st_mode))
            fail(S_ISDIR(info.st_mode) ? EISDIR : EINVAL);
        // The system asks only for the rights to the folder when a file is renamed over another.
        if (old == WriteProtected::Refused
            && faccessat(m_folder.number(), m_name.constData(), W_OK, AT_EACCESS) != 0)
            fail(errno);
        m_oldMode = info.st_mode & 07777;
        m_owner = info.st_uid;
        m_group = info.st_gid;
        constexpr int flags = O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC;
        oldFile = FileDescriptor(openat(m_folder.number(), m_name.constData(), flags));
    }
    m_incomplete.emplace(m_folder.number(), m_name);
    constexpr int flags = O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC;
    m_file = FileDescriptor(openat(m_folder.number(), m_incomplete->name().constData(), flags,
        m_oldMode ? 0600 : newFileMode));
    if (!m_file || fstat(m_file.number(), &info) != 0)
        fail(errno);
    // A shared folder gives it another group.
    m_keepsOwner = m_oldMode && (m_owner != info.st_uid || m_group != info.st_gid);
    if (!oldFile)
        return;
    // Its tags, and its own list of who else may use it instead of the folder's.
    fremovexattr(m_file.number(), "system.posix_acl_access");
    copyExtendedAttributes(oldFile.number(), m_file.number());
}

FileReplacement::~FileReplacement()
{
    // Nothing has this name any more when the file is in place.
    unlinkat(m_folder.number(), m_incomplete->name().constData(), 0);
}

void FileReplacement::write(const char* bytes, qsizetype count)
{
    if (!m_file.write(bytes, size_t(count)))
        fail(errno);
}

void FileReplacement::finish(Disk disk)
{
    const int file = m_file.number();
    const bool hasMode = !m_oldMode
        || (m_keepsOwner ? setOwnerAndMode(file, m_owner, m_group, *m_oldMode)
                         : setMode(file, *m_oldMode));
    if (hasMode && m_keepsOwner)
        mendRules(file, m_owner, m_group);
    const auto* incomplete = m_incomplete->name().constData();
    if (!hasMode || (disk == Disk::Awaited && isLoss(fdatasync(file)))
        || !closeWritten(m_file, m_folder.number(), incomplete)
        || renameat(m_folder.number(), incomplete, m_folder.number(), m_name.constData()) != 0)
        fail(errno);
}

void FileReplacement::fail(int systemError) const
{
    throw FileError::fromSystem(FileError::Access::Writing,
        writingError(m_folder.number(), pathText(m_name), systemError), m_path);
}

void replaceOwnFile(
    const QString& path, const QByteArray& contents, int newFileMode, FileReplacement::Disk disk)
{
    FileReplacement replacement(path, newFileMode, FileReplacement::Links::Followed,
        FileReplacement::WriteProtected::Replaced);
    replacement.write(contents.constData(), contents.size());
    replacement.finish(disk);
}
