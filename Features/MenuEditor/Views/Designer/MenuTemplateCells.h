#pragma once

#include "Features/MenuEditor/Views/Designer/OutlineCell.h"
#include "Features/MenuEditor/Views/Designer/PluginSubGroup.h"

// The rows of the template library.

OutlineCell outlineCell(MenuGroup group);
OutlineCell outlineCell(const PluginSubGroup& plugin);
OutlineCell outlineCell(const MenuTemplate& menuTemplate);
