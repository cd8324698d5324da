#pragma once

#include "Platform/Base/Session/DesktopEntries.h"

/// The process as which the desktop started an application: this one, or one that has led to it. 0
/// for what the desktop hasn't started.
qint64 firstProcessOf(qint64 processId);

/// The application that the desktop started as this process. None for a shell or a service.
std::optional<DesktopEntry> applicationOfProcess(qint64 processId);
