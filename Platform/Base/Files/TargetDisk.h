#pragma once

#include <optional>
#include <QString>

/// The disk of a folder that several items go to, one after the other. When it is taken off
/// meanwhile, an empty folder may stay in its place: what is put there is hidden as soon as the
/// disk is back.
class TargetDisk {
public:
    explicit TargetDisk(const QString& folder);

    bool isStillThere() const;
    bool holds(const QString& item) const;
    /// Does it know how much it can still take? Of some disks only their end tells.
    bool tellsRoom() const { return m_tellsRoom; }

private:
    const QString m_folder;
    const std::optional<quint64> m_device;
    const bool m_tellsRoom;
};
