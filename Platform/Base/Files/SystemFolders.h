#pragma once

#include <QString>

/// The folders outside the bundle and the user's own that belong to the whole machine. The
/// variable TEVOLTA_SYSTEM_ROOT puts a folder in front of each, so that tests leave the machine
/// alone.
class SystemFolders {
public:
    /// Where the application and what it installs for all users lie.
    static QString application();
    static QString privilegedHelperTools();
    static QString launchDaemons();
    /// For the root helper's notes about copies that aren't complete yet.
    static QString copyNotes();
    /// Sockets and locks, empty after each start of the machine.
    static QString runtime();
    static QString logs();
    static QString systemdUnits();
    /// Where the system's packages put their programs.
    static QString programs();

    /// False for a test's folders: no service of the machine may be touched then.
    static bool areGenuine();
};
