#pragma once

#include "Core/Updates/Appcast.h"
#include "Platform/Base/Queues/Disposable.h"
#include "Platform/Base/Queues/Outcome.h"

#include <functional>
#include <memory>

/// The archive of an update on this machine. It is deleted with this object.
class UpdateArchive {
public:
    /// From 0 to 1.
    using Progress = std::function<void(double part)>;
    using Completion = std::function<void(const Outcome<std::shared_ptr<const UpdateArchive>>&)>;

    /// Both handlers run on a background thread. The answer cancels the download.
    static Disposable download(const AppcastItem& item, Progress progress, Completion completion);

    explicit UpdateArchive(AppcastItem item);
    ~UpdateArchive();
    UpdateArchive(const UpdateArchive&) = delete;
    UpdateArchive& operator=(const UpdateArchive&) = delete;

    /// Lets `install-update` put the new version in the place of the running bundle. Waits for the
    /// administrator where that takes one; false when the user refuses the question.
    bool install() const;
    /// Does this version, or a newer one, lie there already? The running program may not have
    /// started again since.
    static bool isInstalled(const QString& build);

private:
    const AppcastItem m_item;
    const QString m_path;
};
