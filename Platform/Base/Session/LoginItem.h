#pragma once

/// Starts this program whenever the user logs in, with an argument that tells it so.
class LoginItem {
public:
    static constexpr auto launchArgument = "--launched-at-login";

    /// False when the desktop's folder for such entries can't be written.
    static bool setEnabled(bool enabled);
};
