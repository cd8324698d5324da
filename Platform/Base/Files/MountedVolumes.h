#pragma once

#include "Platform/Base/Queues/Disposable.h"
#include "Platform/Base/Service.h"

#include <functional>
#include <optional>
#include <QString>
#include <QStringList>

/// What is known of a mounted volume.
struct VolumeDescription {
    QString name;
    /// Absent where nobody can tell, such as for a network share.
    std::optional<bool> isInternal;
};

/// The disks and shares that are mounted at this moment. Belongs to the main thread.
class MountedVolumes : public Service<MountedVolumes> {
public:
    enum class Change { Mounted, Unmounted };
    using Handler = std::function<void(Change change, const QString& folder)>;

    /// Their folders.
    virtual QStringList folders() const = 0;
    /// Nothing for a folder at which no volume is mounted.
    virtual std::optional<VolumeDescription> description(const QString& folder) const = 0;
    /// Calls on the main thread after each mount and unmount.
    virtual Disposable observe(Handler handler) = 0;

    static MountedVolumes& real();
};
