#pragma once

#include "Platform/Base/Queues/Disposable.h"
#include "Platform/Desktop/Programs/DesktopApplications.h"

#include <functional>

/// What becomes of the applications on the desktop.
struct ApplicationEvent {
    enum class Kind {
        /// Its first window is there.
        Launched,
        /// Its process has ended; some applications live on without a window.
        Terminated,
        /// A window of it is in use, and one of another application was before.
        Activated,
    };
    Kind kind;
    DesktopApplication application;

    /// From any thread; the handler runs on a thread of its own, and must not end the observation.
    static Disposable observe(std::function<void(const ApplicationEvent& event)> handler);
};
