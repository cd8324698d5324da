#pragma once

#include "Platform/Base/Session/DesktopEntries.h"

#include <QIcon>

/// The icon that the desktop shows for an application. On the main thread.
QIcon applicationIcon(const DesktopEntry& entry);
