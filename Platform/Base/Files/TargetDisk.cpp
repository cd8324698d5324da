#include "Platform/Base/Files/TargetDisk.h"

#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/PathBytes.h"

#include <algorithm>
#include <array>
#include <linux/magic.h>
#include <sys/vfs.h>

namespace {

std::optional<quint64> deviceOf(const QString& folder)
{
    // The folder may be a link.
    const auto attributes = Files::attributes(folder + "/.");
    return attributes ? std::optional(attributes->device) : std::nullopt;
}

bool canTellRoom(const QString& folder)
{
    struct statfs disk;
    // Some servers tell only how big they are.
    if (statfs(pathBytes(folder).constData(), &disk) != 0 || disk.f_bavail == 0)
        return false;
    // These may compress what they get, or let a copy share it with its original.
    constexpr auto zfs = 0x2fc12fc1;
    constexpr std::array types { long(BTRFS_SUPER_MAGIC), long(XFS_SUPER_MAGIC), long(zfs) };
    return std::ranges::find(types, disk.f_type) == types.end();
}

}

TargetDisk::TargetDisk(const QString& folder)
    : m_folder(folder)
    , m_device(deviceOf(folder))
    , m_tellsRoom(canTellRoom(folder))
{
}

bool TargetDisk::isStillThere() const { return deviceOf(m_folder) == m_device; }

bool TargetDisk::holds(const QString& item) const
{
    const auto attributes = Files::attributes(item);
    return attributes && attributes->device == m_device;
}
