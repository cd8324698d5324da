#pragma once

#include "Platform/Base/Session/DesktopEntries.h"

/// The application that the desktop opens files of this MIME type with.
std::optional<DesktopEntry> defaultApplication(const QString& mimeType);
/// Its id alone, which is known at once. Empty when there is none.
QString defaultApplicationId(const QString& mimeType);
