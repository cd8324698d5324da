#pragma once

#include "Features/Preferences/LastBackup.h"
#include "Platform/Base/Files/OtherComputer.h"

/// Puts a restored configuration in the place of the present one: menus, templates, icons, plugins
/// and settings, all of it or nothing. Whatever interrupts it, the next start finds one of the two
/// complete.
class ConfigurationReplacement {
public:
    /// Begins with an empty `incomingFolder()`.
    ConfigurationReplacement();
    /// Deletes what isn't needed any more.
    ~ConfigurationReplacement();
    ConfigurationReplacement(const ConfigurationReplacement&) = delete;
    ConfigurationReplacement& operator=(const ConfigurationReplacement&) = delete;

    /// Where the new items are collected, each under the name of the one it replaces. Those that
    /// are missing stay as they are.
    static QString incomingFolder();
    /// Makes the new items fit this computer, which then remembers this of its backups. They come
    /// from there. Throws unless they are usable.
    void prepare(const LastBackup& last, const OtherComputer& there = OtherComputer({})) const;
    /// For a configuration that somebody else has made: work as root and plugins ask first, and
    /// scripts get the variables that they get here. Answers whether it had others.
    bool withdrawPermissions() const;
    /// Switches unsigned plugins off that would take the place of signed ones. They may be
    /// anybody's, and would get what was typed for the others. Those that are off stay off, or the
    /// next restore would let them run. Answers their identifiers. Leaves out what would come into
    /// such a place without being installed.
    QStringList switchOffUnsignedSuccessors() const;
    /// For plugins whose folder is missing: an empty one keeps their menu items and data.
    void makePlacesForPlugins() const;
    /// Makes the exchange. No plugin may run meanwhile. When it throws, everything is as before.
    /// Otherwise what was replaced goes to the ReplacedConfigurations.
    void run();

    /// Undoes an exchange that was cut short, at the start of the program. Throws when that fails.
    static void settleInterrupted();
};
