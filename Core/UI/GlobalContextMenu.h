#pragma once

#include "Core/Data/Preferences.h"

/// The user's own menu over the file manager, as the settings see it.
class GlobalContextMenu {
public:
    /// Keeps the settings and works by them from now on. False when another program has taken one
    /// of the buttons: then the menu doesn't open at all.
    virtual bool updateSettings(
        bool enableMiddleButton, bool overrideRightClick, SystemMenuPosition systemMenuPosition)
        = 0;

    virtual bool hasAccessibilityPermission() const = 0;
    virtual void requestAccessibilityPermission() const = 0;

protected:
    ~GlobalContextMenu() = default;
};
