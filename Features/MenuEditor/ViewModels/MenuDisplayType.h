#pragma once

#include "Core/Data/MenuTemplateManager.h"

/// The menu that an editor works on: the file manager's, or that of the icon in the panel.
enum class MenuDisplayType { ContextMenu, StatusBarMenu };

/// Where the menu's items belong; one of MenuLocation.
inline QString menuLocation(MenuDisplayType menu)
{
    return menu == MenuDisplayType::ContextMenu ? MenuLocation::context : MenuLocation::statusBar;
}

/// May the template go into this menu?
inline bool fits(const MenuTemplate& menuTemplate, MenuDisplayType menu)
{
    return menu == MenuDisplayType::ContextMenu ? menuTemplate.showInContextMenu
                                                : menuTemplate.showInStatusBar;
}

inline MenuTemplateManager::Templates fitting(
    MenuTemplateManager::Templates templates, MenuDisplayType menu)
{
    templates.removeIf([menu](const auto& menuTemplate) { return !fits(*menuTemplate, menu); });
    return templates;
}
