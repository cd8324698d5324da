#pragma once

#include "Platform/Base/Session/DesktopEntries.h"

/// The application that the desktop opens files of this MIME type with.
std::optional<DesktopEntry> defaultApplication(const QString& mimeType);
