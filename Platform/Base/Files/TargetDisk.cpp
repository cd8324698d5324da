#include "Platform/Base/Files/TargetDisk.h"

#include "Platform/Base/Files/Files.h"

namespace {

std::optional<quint64> deviceOf(const QString& folder)
{
    // The folder may be a link.
    const auto attributes = Files::attributes(folder + "/.");
    return attributes ? std::optional(attributes->device) : std::nullopt;
}

}

TargetDisk::TargetDisk(const QString& folder)
    : m_folder(folder)
    , m_device(deviceOf(folder))
{
}

bool TargetDisk::isStillThere() const { return deviceOf(m_folder) == m_device; }

bool TargetDisk::holds(const QString& item) const
{
    const auto attributes = Files::attributes(item);
    return attributes && attributes->device == m_device;
}
