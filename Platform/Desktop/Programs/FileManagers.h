#pragma once

#include "Platform/Base/Session/DesktopEntries.h"

/// The file managers that are installed, and the one that this desktop uses.
namespace FileManagers {

/// One that loads libraries which add to its menu.
struct Host {
    /// The name of the executable.
    QString program;
    /// What it calls itself on the session's bus.
    QString service;
    /// Where it looks for them, below the system's libraries.
    QString folder;
    /// Draws the files on the desktop, with the same libraries.
    QString desktop {};
    /// Can new files be selected in a window that is open already?
    bool selectsInOpenWindows = true;
};

std::optional<Host> hostNamed(const QString& program);
/// Its desktop entries are many: one opens folders, another one has the windows.
std::optional<Host> hostBehind(const std::optional<DesktopEntry>& entry);

/// The one that folders open with. Other programs open them, too, and may be the default for them,
/// such as editors and players.
std::optional<DesktopEntry> ofThisDesktop();

}
