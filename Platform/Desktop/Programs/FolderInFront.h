#pragma once

#include <QString>
#include <xcb/xcb.h>

/// Brings the window of the file manager that shows this folder to the front, unless the user has
/// gone to another one since that time. Nautilus itself asks for this as of the last click in one
/// of its own windows. After a later one in ours, GNOME only tells that the folder "is ready".
void bringFolderToFront(const QString& folder, xcb_timestamp_t time);
