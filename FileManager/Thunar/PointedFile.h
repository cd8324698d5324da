#pragma once

#include "FileManager/Thunar/Thunarx.h"

#include <optional>
#include <string>
#include <vector>

/// What lies under a point of one of Thunar's windows.
struct PointedFile {
    /// False when it is no file.
    bool isSelected = false;
    /// Of all files that are selected with it; none when this Thunar doesn't tell them.
    std::vector<std::string> addresses = {};
};

/// Selects the file there, as Thunar's own right click does before the menu opens. Nothing when
/// that can't be told. The point is in the server's pixels.
std::optional<PointedFile> selectFileAt(guint32 windowId, int x, int y);
