#pragma once

#include "FileManager/Thunar/Thunarx.h"

#include <optional>

/// Selects the file under a point of one of Thunar's windows, as its own right click does before
/// the menu opens. False when none lies there, nothing when that can't be told. The point is in the
/// server's pixels.
std::optional<bool> selectFileAt(guint32 windowId, int x, int y);
