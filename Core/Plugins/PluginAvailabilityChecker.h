#pragma once

#include <optional>
#include <QString>

class Plugin;
struct MenuTree;

/// Tells whether the menu items of a plugin can work. The first answer about a large plugin may
/// take a moment, since all its files are read.
class PluginAvailabilityChecker {
public:
    struct Availability {
        QString displayName;
        /// In the words the user reads; nothing when all is well.
        std::optional<QString> disabledReason;
        bool isDisabled() const { return disabledReason.has_value(); }
    };

    /// Nothing when no such plugin is installed.
    static std::optional<Availability> check(const std::optional<QString>& pluginId);
    /// The reason why it is disabled, if it is.
    static std::optional<QString> disabledReason(const Plugin& plugin);
    /// Without a good signature it runs only while the user allows that.
    static bool mayRun(const Plugin& plugin);
    /// Leaves out what disabled plugins, and those that may not run, have in the menu.
    static void removeRefused(MenuTree& menu);
};
