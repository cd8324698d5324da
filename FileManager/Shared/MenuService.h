#pragma once

#include "FileManager/Shared/MenuTarget.h"

#include <glib.h>
#include <vector>

/// One row of the menu. A submenu comes before the entries that name it as their parent.
struct MenuRow {
    /// Position of the submenu that holds this row, or -1 at the top level.
    int parent;
    gint64 tag;
    std::string title;
    /// Path of a picture, or empty.
    std::string icon;
    bool isEnabled;
    bool isSeparator;

    /// The title as menus take it, in which an underscore marks the shortcut letter. Few file
    /// managers know separators in menus of others; a short line stands for one.
    std::string label() const;
};

/// The extension's object on the session's bus, which decides what the menu holds.
namespace MenuService {

/// Has the extension started, without waiting for it: its start takes longer than a menu may.
void start();
/// `changed` runs on the main thread when the menu may be another one than before.
void observeChanges(void (*changed)());
/// The menu for this target; empty also when the answer takes too long.
std::vector<MenuRow> menu(const MenuTarget& target);
/// Says that an entry was chosen, without waiting for an answer.
void click(gint64 tag, const MenuTarget& target);

}
