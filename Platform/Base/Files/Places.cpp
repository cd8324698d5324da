#include "Platform/Base/Files/Places.h"

#include "Platform/Base/Files/AbsolutePath.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/MountTable.h"
#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Files/StandardFolders.h"

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <QDir>
#include <QFileInfo>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <unistd.h>

namespace {

/// No other rights would help, so it is no matter of permissions.
[[noreturn]] void refuse(const QString& path)
{
    throw FileError::fromSystem(FileError::Access::Writing, EBUSY, behindLinks(path));
}

/// Asks no server for it: that of somebody else's home folder may be gone.
bool isAt(const QString& path, const FileAttributes& item)
{
    struct statx info;
    constexpr int flags = AT_SYMLINK_NOFOLLOW | AT_NO_AUTOMOUNT | AT_STATX_DONT_SYNC;
    return statx(AT_FDCWD, pathBytes(path).constData(), flags, STATX_INO, &info) == 0
        && makedev(info.stx_dev_major, info.stx_dev_minor) == item.device
        && info.stx_ino == item.inode;
}

/// Is the item this folder or one above it? Names don't tell: a folder can be reached on several
/// ways, also where it is mounted a second time.
bool isOnTheWay(const FileAttributes& item, const QString& path)
{
    if (isAt(path, item))
        return true;
    const auto parent = QFileInfo(path).path();
    return !path.isEmpty() && parent != path && isOnTheWay(item, parent);
}

bool holdsMountPoint(const QString& path)
{
    const auto folder = behindLinks(path) + '/';
    return std::ranges::any_of(MountTable::places(Files::contents("/proc/self/mountinfo")),
        [&](const QString& place) { return place.startsWith(folder); });
}

}

Places::Places()
    : Places({ QDir::homePath() })
{
    // The system may ask other computers for it.
    static const auto account = homeFolder(::getuid());
    m_homes.append(account);
}

Places::Places(QStringList homes)
    : m_homes(std::move(homes))
{
}

void Places::refuseMove(const QString& path) const
{
    const auto item = Files::attributes(path);
    if (!item)
        return;
    // Of thousands of items most are plain files, which lead nowhere.
    const bool isFile = item->type == FileAttributes::Type::File;
    const bool isPlace = !isFile && std::ranges::any_of(m_homes, [&](const QString& home) {
        // Without a link on the way to it nobody would find the folder.
        return isOnTheWay(*item, QDir::cleanPath(home)) || isOnTheWay(*item, behindLinks(home));
    });
    if (isPlace || item->isMountPoint)
        refuse(path);
}

void Places::refuseRemoval(const QString& path) const
{
    refuseMove(path);
    const auto item = Files::attributes(path);
    if (item && item->type == FileAttributes::Type::Folder && holdsMountPoint(path))
        refuse(path);
}
