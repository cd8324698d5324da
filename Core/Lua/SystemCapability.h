#pragma once

#include <array>

/// What the system has to allow before some functions work.
enum class SystemCapability { Accessibility, Location, ScreenRecording, Bluetooth };

inline constexpr std::array allSystemCapabilities { SystemCapability::Accessibility,
    SystemCapability::Location, SystemCapability::ScreenRecording, SystemCapability::Bluetooth };
