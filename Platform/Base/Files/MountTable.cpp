#include "Platform/Base/Files/MountTable.h"

#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Files/SystemText.h"

#include <algorithm>
#include <QDir>
#include <QFileInfo>
#include <QSet>

namespace {

bool isNetworkType(const QString& type)
{
    static const QSet<QString> types { "9p", "afs", "ceph", "cifs", "coda", "lustre", "ncpfs",
        "nfs", "nfs4", "smb3", "smbfs", "vboxsf", "virtiofs" };
    return types.contains(type);
}

bool isUserMade(const QString& type)
{
    return type == "fuse" || type == "fuseblk" || type.startsWith("fuse.");
}

/// An AppImage mounts itself while it runs, each time in another place.
bool isRunningProgram(const Mount& mount)
{
    return isUserMade(mount.type) && mount.path.section('/', -1).startsWith(".mount_");
}

bool isVolume(const Mount& mount)
{
    static const QSet<QString> systemTypes { "squashfs", "fuse.gvfsd-fuse", "fuse.portal" };
    if (systemTypes.contains(mount.type) || isRunningProgram(mount))
        return false;
    return mount.source.startsWith("/dev/") || isNetworkType(mount.type) || isUserMade(mount.type);
}

/// Blanks and the like are written as a backslash and three octal digits.
QString unescaped(const QByteArray& field)
{
    QByteArray text;
    for (qsizetype i = 0; i < field.size(); ++i) {
        bool isNumber = false;
        const int code = field[i] == '\\' ? field.mid(i + 1, 3).toInt(&isNumber, 8) : 0;
        text += isNumber ? static_cast<char>(code) : field[i];
        i += isNumber ? 3 : 0;
    }
    return pathText(text);
}

/// Without the slash that only the top folder has.
QString topless(const QString& place) { return place == "/" ? QString() : place; }

/// The fields of the mount that a path without links lies in. None when there is no such mount.
QByteArrayList mountOf(const QString& path, const QByteArray& mountinfo)
{
    const auto wanted = topless(path);
    qsizetype nearest = -1;
    QByteArrayList found;
    for (const auto& line : mountinfo.split('\n')) {
        const auto fields = line.split(' ');
        if (fields.size() <= 4)
            continue;
        const auto mounted = topless(unescaped(fields[4]));
        // Of two in one place the later one is seen.
        const bool isNearer
            = mounted.size() >= nearest && (wanted == mounted || wanted.startsWith(mounted + '/'));
        if (!isNearer)
            continue;
        nearest = mounted.size();
        found = fields;
    }
    return found;
}

}

QList<Mount> MountTable::volumes(const QByteArray& mountinfo)
{
    QList<Mount> volumes;
    for (const auto& line : mountinfo.split('\n')) {
        // 36 35 98:0 /root-in-file-system /mount-point options [optional]… - type source options
        const auto fields = line.split(' ');
        const auto separator = fields.indexOf("-");
        if (separator < 6 || fields.size() < separator + 3)
            continue;
        const Mount mount { fields[0].toInt(), unescaped(fields[4]),
            unescaped(fields[separator + 2]), QString::fromUtf8(fields[separator + 1]) };
        // Whatever was mounted there before is out of sight.
        volumes.removeIf([&](const Mount& hidden) { return hidden.path == mount.path; });
        // Only a part of a file system can be a single file. A share isn't asked: it may be gone.
        const bool mayBeFile = fields[3] != "/" && !isNetworkType(mount.type);
        if (isVolume(mount) && !(mayBeFile && QFileInfo(mount.path).isFile()))
            volumes.append(mount);
    }
    return volumes;
}

QStringList MountTable::places(const QByteArray& mountinfo)
{
    QStringList places;
    for (const auto& line : mountinfo.split('\n')) {
        if (const auto fields = line.split(' '); fields.size() > 4)
            places.append(unescaped(fields[4]));
    }
    return places;
}

QString MountTable::placeOnDisk(const QString& path, const QByteArray& mountinfo)
{
    const auto wanted = topless(path);
    const auto fields = mountOf(path, mountinfo);
    if (fields.isEmpty())
        return wanted;
    const auto mounted = topless(unescaped(fields[4]));
    return fields[2] + topless(unescaped(fields[3])) + wanted.mid(mounted.size());
}

QString MountTable::sourceOf(const QString& path, const QByteArray& mountinfo)
{
    const auto fields = mountOf(path, mountinfo);
    return unescaped(fields.value(fields.indexOf("-") + 2));
}

bool MountTable::isOnNetwork(const QString& path, const QByteArray& mountinfo)
{
    const auto fields = mountOf(path, mountinfo);
    return isNetworkType(QString::fromUtf8(fields.value(fields.indexOf("-") + 1)));
}

std::optional<bool> MountTable::isInternalDisk(const QString& number, const QString& systemFolder)
{
    const auto device = QFileInfo(systemFolder + "/dev/block/" + number).canonicalFilePath();
    if (device.isEmpty())
        return std::nullopt;

    // An encrypted disk or a group of disks is as internal as those it lies on.
    const auto carriers
        = QDir(device + "/slaves").entryInfoList(QDir::AllEntries | QDir::NoDotAndDotDot);
    if (!carriers.isEmpty()) {
        return std::ranges::all_of(carriers, [&](const QFileInfo& carrier) {
            return isInternalDisk(systemText(carrier.filePath() + "/dev"), systemFolder)
                .value_or(true);
        });
    }
    const auto parts = device.split('/');
    return std::ranges::none_of(parts,
        [](const QString& part) { return part.startsWith("usb") || part.startsWith("firewire"); });
}
