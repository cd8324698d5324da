#pragma once

/// Keeps the helper running where no service manager does: a process of its own that starts the
/// helper again after every end but a successful one.
class HelperKeeper {
public:
    /// Ends the keeper of an earlier installation together with its helper.
    static void endRunning();
    /// Returns when the new keeper has started the helper.
    static void leaveBehind();
};
