#include "Platform/Base/Files/FileOwner.h"

#include "Platform/Base/AppError.h"
#include "Platform/Base/Files/FolderReader.h"
#include "Platform/Base/Files/PathBytes.h"

#include <cerrno>
#include <fcntl.h>
#include <map>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <utility>

namespace {

/// Changes the owners of what a folder holds.
class ContentsOwner {
public:
    ContentsOwner(uid_t user, gid_t group)
        : m_user(user)
        , m_group(group)
    {
    }

    /// Does this belong to more than its folder? A file may have other names elsewhere, such as in
    /// the next backup, and another disk or file may be mounted in its place. A device leads to all
    /// that is on one.
    bool isShared(int folder, const char* name)
    {
        struct statx info;
        if (::statx(folder, name, AT_SYMLINK_NOFOLLOW | AT_NO_AUTOMOUNT,
                STATX_TYPE | STATX_NLINK | STATX_INO, &info)
            != 0)
            return false;
        if ((info.stx_attributes & STATX_ATTR_MOUNT_ROOT) != 0 || S_ISBLK(info.stx_mode)
            || S_ISCHR(info.stx_mode))
            return true;
        if (S_ISDIR(info.stx_mode) || info.stx_nlink == 1)
            return false;
        // With the last of its names it is known to have none elsewhere.
        const auto disk = makedev(info.stx_dev_major, info.stx_dev_minor);
        return ++m_names[{ disk, info.stx_ino }] < info.stx_nlink;
    }

    /// What a folder holds comes before the folder itself: its new owner could otherwise put
    /// something else into it meanwhile.
    void change(FolderReader& folder)
    {
        while (const auto name = folder.next()) {
            if (isShared(folder.number(), name->constData()))
                continue;
            try {
                FolderReader inner(folder, *name);
                change(inner);
            } catch (const AppError&) {
                // A file, a link or a folder that has gone.
            }
            ::fchownat(folder.number(), name->constData(), m_user, m_group, AT_SYMLINK_NOFOLLOW);
        }
    }

private:
    const uid_t m_user;
    const gid_t m_group;
    /// How many were found of files that have several.
    std::map<std::pair<dev_t, ino_t>, quint32> m_names;
};

}

int changeOwner(const QString& path, std::optional<uint> user, std::optional<uint> group)
{
    // The system reads -1 as "leave it".
    const auto uid = user.value_or(uid_t(-1));
    const auto gid = group.value_or(gid_t(-1));
    const auto item = pathBytes(path);
    ContentsOwner contents(uid, gid);
    if (contents.isShared(AT_FDCWD, item.constData()))
        return EPERM;
    try {
        FolderReader folder(path, FolderReader::LastLink::Refuse);
        contents.change(folder);
    } catch (const AppError&) {
        // Not a folder.
    }
    return ::lchown(item.constData(), uid, gid) == 0 ? 0 : errno;
}

bool setMode(int file, int mode)
{
    // Even the same mode again would take the group's mark from a folder of somebody else's group.
    struct stat info;
    if (::fstat(file, &info) == 0 && int(info.st_mode & 07777) == mode)
        return true;
    return ::fchmod(file, mode) == 0 || errno == EPERM || errno == EOPNOTSUPP || errno == ENOSYS;
}

bool setOwner(int file, uint user, uint group)
{
    if (::fchown(file, user, group) == 0)
        return true;
    // Who isn't root can't give a file away, but may leave it to those who share it.
    ::fchown(file, uid_t(-1), group);
    return false;
}

bool setOwnerAndMode(int file, uint user, uint group, int mode)
{
    // First the owner, since its change takes away some rights.
    const bool isKept = setOwner(file, user, group);
    return setMode(file, mode & (isKept ? 07777 : 01777));
}
