#pragma once

#include <functional>
#include <QString>
#include <xcb/xcb.h>

// For the windows in which the file manager shows a folder. Nautilus alone tells which these are.

/// Brings one of them to the front, unless the user has gone to another window since that time.
/// Nautilus itself asks for this as of the last click in one of its own windows. After a later one
/// in ours, GNOME only tells that the folder "is ready".
void bringFolderToFront(const QString& folder, xcb_timestamp_t time);

/// Does the task if Nautilus would select files there in the window in use. Of several windows it
/// takes the latest, and brings that to the front, even from another workspace.
void ifSelectingMovesNobody(const QString& folder, const std::function<void()>& task);
