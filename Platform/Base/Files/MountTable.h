#pragma once

#include <optional>
#include <QByteArray>
#include <QList>
#include <QStringList>

/// A mounted folder as the system lists it.
struct Mount {
    /// Differs also when something else is mounted in the same place.
    int id;
    QString path;
    /// The device, or what a network file system calls its source.
    QString source;
    QString type;

    bool operator==(const Mount&) const = default;
};

/// Reads the system's list of mounts without asking the file systems themselves: a network share
/// that has gone would never answer.
namespace MountTable {

/// The disks, network shares and user-made file systems among the lines of a `mountinfo` file.
/// Memory, system folders and the desktop's own helpers are no volumes.
QList<Mount> volumes(const QByteArray& mountinfo);

/// All folders and files at which something is mounted, be it a volume or not.
QStringList places(const QByteArray& mountinfo);

/// Where a path without links lies on its disk, beginning with the disk's number. A folder has one
/// such place, however often it is mounted.
QString placeOnDisk(const QString& path, const QByteArray& mountinfo);

/// The device or share that a path without links lies on, as in `Mount`.
QString sourceOf(const QString& path, const QByteArray& mountinfo);

/// Does a path without links lie on a share, which other computers may use at the same time?
bool isOnNetwork(const QString& path, const QByteArray& mountinfo);

/// Is the disk with this number ("8:1") built in? It isn't when it is connected through USB or
/// FireWire. Answers nothing for a number that no disk has.
std::optional<bool> isInternalDisk(const QString& number, const QString& systemFolder = "/sys");

}
