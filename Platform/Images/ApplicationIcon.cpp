#include "Platform/Images/ApplicationIcon.h"

QIcon applicationIcon(const DesktopEntry& entry)
{
    const auto& name = entry.icon;
    // It usually lies beside the program.
    if (entry.isOutOfReach && name.startsWith('/'))
        return {};
    return name.startsWith('/') ? QIcon(name)
                                : QIcon::fromTheme(name, QIcon("/usr/share/pixmaps/" + name));
}
