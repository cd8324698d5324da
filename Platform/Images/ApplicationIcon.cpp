/*
 * Takes an absolute path as a file, other names from the theme or else pixmaps.
 */
#include "Platform/Images/ApplicationIcon.h"

QIcon applicationIcon(const DesktopEntry& entry)
{
    const auto& name = entry.icon;
    if (name.isEmpty())
        return {};
    return name.startsWith('/') ? QIcon(name)
                                : QIcon::fromTheme(name, QIcon("/usr/share/pixmaps/" + name));
}
