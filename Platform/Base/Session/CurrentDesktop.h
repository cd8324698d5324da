#pragma once

#include <QStringList>

/// The names of the desktop in use, such as "XFCE". Some have two: "ubuntu" and "GNOME".
inline QStringList currentDesktop()
{
    return qEnvironmentVariable("XDG_CURRENT_DESKTOP").split(':', Qt::SkipEmptyParts);
}
