#pragma once

#include <array>
#include <optional>
#include <QString>

/// What the system has to allow before some functions work.
enum class SystemCapability { Accessibility, Location, ScreenRecording, Bluetooth };

inline constexpr std::array allSystemCapabilities { SystemCapability::Accessibility,
    SystemCapability::Location, SystemCapability::ScreenRecording, SystemCapability::Bluetooth };

/// The name in code and logs, such as "screenRecording".
QString rawValue(SystemCapability capability);
std::optional<SystemCapability> systemCapability(const QString& rawValue);
/// The name that the user reads.
QString displayName(SystemCapability capability);
/// The address of the page on which it is granted.
QString settingsURL(SystemCapability capability);
