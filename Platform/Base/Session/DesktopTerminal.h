#pragma once

#include "Platform/Base/Session/DesktopEntries.h"

/// The terminal that the desktop's settings name, else its own, else any; the plain ones of the X
/// server only when there is no other.
std::optional<DesktopEntry> desktopTerminal();

/// Does the application open a shell in a folder, and no files?
bool isTerminal(const DesktopEntry& application);
