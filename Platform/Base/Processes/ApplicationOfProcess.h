#pragma once

#include "Platform/Base/Session/DesktopEntries.h"

/// The application that the desktop started as this process. None for a shell or a service.
std::optional<DesktopEntry> applicationOfProcess(qint64 processId);
