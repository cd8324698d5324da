#pragma once

#include "Core/Updates/Appcast.h"
#include "Platform/Base/Disposable.h"
#include "Platform/Base/Outcome.h"

#include <functional>

/// Brings an update onto the machine: downloads the archive and lets `install-update` put it in the
/// place of the running bundle.
class UpdateInstallation {
public:
    /// From 0 to 1; on a background thread.
    using Progress = std::function<void(double part)>;
    /// True when the new version is in place, false when the user refused the administrator's
    /// question. On a background thread.
    using Completion = std::function<void(const Outcome<bool>&)>;

    /// The answer cancels the download; once that has ended, nothing can be cancelled any more.
    static Disposable start(const AppcastItem& item, Progress progress,
        std::function<void()> downloaded, Completion completion);
};
