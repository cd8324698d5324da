#pragma once

#include <optional>
#include <QString>

/// Finds the application that an open-with item names.
class OpenWithAppLocator {
public:
    /// The `.desktop` file of the application; none when it isn't installed. `openType` is one of
    /// OpenType; with any other text, or none, the target is the application's name.
    static std::optional<QString> applicationURL(
        const std::optional<QString>& openType, const QString& target);
    /// How the user knows the application.
    static QString displayName(const std::optional<QString>& openType, const QString& target);
    /// A terminal service that `applicationURL` knows.
    static bool isTerminalService(const QString& target);
};
