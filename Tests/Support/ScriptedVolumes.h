/*
 * Keeps the mounted folders in a map and tells observers when a test mounts or unmounts one. The
 * map changes before the event is sent, so a handler that asks for the folder finds the new state.
 */
#pragma once

#include "Platform/Base/Files/MountedVolumes.h"
#include "Platform/Base/Queues/Rx.h"
#include "Tests/Support/Substitute.h"

#include <QMap>

/// Volumes that a test plugs in and out.
class ScriptedVolumes : public MountedVolumes {
public:
    /// Present without anybody being told, as at the start. Without a description nothing is
    /// known of it.
    void put(const QString& folder, const std::optional<VolumeDescription>& description)
    {
        m_volumes.insert(folder, description);
    }
    void mount(const QString& folder, const std::optional<VolumeDescription>& description)
    {
        // A folder that is there already gets the new description, and observers hear of it again.
        put(folder, description);
        m_changes.send({ Change::Mounted, folder });
    }
    void unmount(const QString& folder)
    {
        // The event is sent even if the folder wasn't there.
        m_volumes.remove(folder);
        m_changes.send({ Change::Unmounted, folder });
    }

    // Sorted by path, as the map keeps its keys in order, not in the order of mounting.
    QStringList folders() const override { return m_volumes.keys(); }
    std::optional<VolumeDescription> description(const QString& folder) const override
    {
        // Gives nothing both for a missing folder and for one without a description. Only
        // folders() tells them apart.
        return m_volumes.value(folder);
    }
    Disposable observe(Handler handler) override
    {
        return m_changes.subscribe([handler = std::move(handler)](
                                       const auto& event) { handler(event.first, event.second); });
    }

private:
    QMap<QString, std::optional<VolumeDescription>> m_volumes;
    Subject<std::pair<Change, QString>> m_changes;
    Substitute<MountedVolumes> m_substitute { *this };
};
