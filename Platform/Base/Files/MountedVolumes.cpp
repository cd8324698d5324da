/*
 * Asks the kernel's list of mounts afresh for each question, and keeps a copy only to tell what
 * has changed. When the notifier reports a change, compare() replaces that copy and sends
 * observers an event for each entry that just one of the two lists holds. Questions don't use the
 * copy, so their answers can be ahead of the events.
 */
#include "Platform/Base/Files/MountedVolumes.h"

#include "Platform/Base/Files/MountTable.h"
#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Queues/Rx.h"

#include <QFile>
#include <QFileInfo>
#include <QSocketNotifier>
#include <sys/stat.h>
#include <sys/sysmacros.h>

namespace {

constexpr auto mountList = "/proc/self/mountinfo";

QList<Mount> mountedNow()
{
    QFile file(mountList);
    return file.open(QIODevice::ReadOnly) ? MountTable::volumes(file.readAll()) : QList<Mount>();
}

/// The number of the disk behind a source such as "/dev/sda1".
std::optional<QString> diskNumber(const QString& source)
{
    // stat() follows links, and st_rdev is the number of the disk itself, while st_dev would be
    // that of the file system holding the node. Major 8 and minor 1 give "8:1".
    struct stat device;
    if (!source.startsWith("/dev/") || stat(pathBytes(source).constData(), &device) != 0
        || !S_ISBLK(device.st_mode))
        return std::nullopt;
    return QString("%1:%2").arg(major(device.st_rdev)).arg(minor(device.st_rdev));
}

class SystemVolumes : public MountedVolumes {
public:
    SystemVolumes()
        : m_watched(mountList)
        , m_volumes(mountedNow())
    {
        // Without the list there are no events, but folders() and description() don't depend on
        // this.
        if (!m_watched.open(QIODevice::ReadOnly))
            return;
        // The system marks the open list as "exceptional" whenever it changes.
        m_notifier
            = std::make_unique<QSocketNotifier>(m_watched.handle(), QSocketNotifier::Exception);
        QObject::connect(m_notifier.get(), &QSocketNotifier::activated, [this] { compare(); });
    }

    QStringList folders() const override
    {
        QStringList folders;
        for (const auto& volume : mountedNow())
            folders.append(volume.path);
        return folders;
    }

    std::optional<VolumeDescription> description(const QString& folder) const override
    {
        for (const auto& volume : mountedNow()) {
            if (volume.path != folder)
                continue;
            const auto disk = diskNumber(volume.source);
            return VolumeDescription { QFileInfo(folder).fileName(),
                disk ? MountTable::isInternalDisk(*disk) : std::nullopt };
        }
        return std::nullopt;
    }

    Disposable observe(Handler handler) override
    {
        return m_changes.subscribe([handler = std::move(handler)](const Event& event) {
            handler(event.change, event.folder);
        });
    }

private:
    struct Event {
        Change change;
        QString folder;
    };

    void compare()
    {
        // Handlers may lead back here, so the new list is in place before the first event, and the
        // loops run over copies that stay the same.
        const auto before = std::exchange(m_volumes, mountedNow());
        const auto now = m_volumes;
        // Unmounts go first: where another volume has taken over a path, observers hear of the old
        // one's end before the new one's beginning.
        for (const auto& volume : before) {
            if (!now.contains(volume))
                m_changes.send({ Change::Unmounted, volume.path });
        }
        for (const auto& volume : now) {
            if (!before.contains(volume))
                m_changes.send({ Change::Mounted, volume.path });
        }
    }

    QFile m_watched;
    std::unique_ptr<QSocketNotifier> m_notifier;
    QList<Mount> m_volumes;
    Subject<Event> m_changes;
};

}

MountedVolumes& MountedVolumes::real()
{
    // Never destroyed, so it stays usable while the process exits. The notifier works in the event
    // loop of the thread that calls first.
    static auto* volumes = new SystemVolumes;
    return *volumes;
}
