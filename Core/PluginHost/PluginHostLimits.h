#pragma once

#include <chrono>

/// How long the host waits for plugins. A test can shorten them.
struct PluginHostLimits {
    inline static std::chrono::milliseconds load = std::chrono::seconds(30);
    /// A life-cycle method, or the end of a plugin.
    inline static std::chrono::milliseconds lifecycle = std::chrono::seconds(5);
};
