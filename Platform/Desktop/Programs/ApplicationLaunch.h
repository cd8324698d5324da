#pragma once

#include "Platform/Base/Queues/Answer.h"
#include "Platform/Base/Queues/Outcome.h"
#include "Platform/Base/Session/DesktopEntries.h"

/// Starts an installed application, or brings it to the front when it runs already.
struct ApplicationLaunch {
    DesktopEntry application;
    /// With some it is started in any case; one that wants a single copy hands them over to it.
    /// Those of a program for the terminal are files.
    QStringList arguments {};
    /// The window in use keeps the keys.
    bool isInBackground = false;
    /// The same, and the new window is minimised.
    bool isHidden = false;

    /// Answers true as soon as a window is there, under Wayland and for a program in a terminal as
    /// soon as it is started.
    /// One that never shows a window takes ten seconds. The answer holds what keeps it from
    /// starting.
    Answer<Outcome<bool>> start() const;
};
