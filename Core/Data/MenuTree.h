#pragma once

#include "Core/Data/MenuItem.h"

#include <QHash>

/// The enabled children of each submenu item, by its id.
using SubmenuCache = QHash<qint64, QList<MenuItem>>;

/// The enabled items of one menu.
struct MenuTree {
    /// Nobody makes menus deeper than this. One from a spoilt backup would overflow the stack of
    /// whoever builds it.
    static constexpr int mostLevels = 100;

    QList<MenuItem> topLevel;
    SubmenuCache submenus;
};
