#include "Platform/Base/Files/TargetDisk.h"

#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/PathBytes.h"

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
    if (statfs(pathBytes(folder).constData(), &disk) != 0 || disk.f_blocks == 0)
        return false;
    // These may compress what they get.
    constexpr auto zfs = 0x2fc12fc1;
    return disk.f_type != BTRFS_SUPER_MAGIC && disk.f_type != zfs;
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
