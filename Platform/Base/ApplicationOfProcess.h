#pragma once

#include "Platform/Base/DesktopEntries.h"

/// The application that the desktop started as this process. None for a shell or a service.
std::optional<DesktopEntry> applicationOfProcess(qint64 processId);
