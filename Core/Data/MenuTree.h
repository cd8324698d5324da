#pragma once

#include "Core/Data/MenuItem.h"

#include <QHash>

/// The enabled children of each submenu item, by its id.
using SubmenuCache = QHash<qint64, QList<MenuItem>>;

/// The enabled items of one menu.
struct MenuTree {
    QList<MenuItem> topLevel;
    SubmenuCache submenus;
};
