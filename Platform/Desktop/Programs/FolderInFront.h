#pragma once

#include <QStringList>
#include <xcb/xcb.h>

class XDisplay;

/// Those of the file manager's windows that are on the display, where they have the same names as
/// on the bus. None of Wayland.
QList<quint32> openWindows(const QStringList& names, const XDisplay& display);

/// Brings the window of the file manager that shows this folder to the front, unless the user has
/// gone to another one since that time. Nautilus itself asks for this as of the last click in one
/// of its own windows. After a later one in ours, GNOME only tells that the folder "is ready".
void bringFolderToFront(const QString& folder, xcb_timestamp_t time);
