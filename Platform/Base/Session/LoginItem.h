#pragma once

#include "Platform/Base/Queues/Outcome.h"

/// Starts this program whenever the user logs in, with an argument that tells it so.
class LoginItem {
public:
    static constexpr auto launchArgument = "--launched-at-login";

    /// Fails when the desktop's folder for such entries can't be written.
    static Outcome<void> setEnabled(bool enabled);
    /// Will the next login start this program?
    static bool isEnabled();
    /// Has the user switched it off in the desktop's settings?
    static bool isSwitchedOff();
};
