#pragma once

#include "Features/MenuEditor/ViewModels/PluginSubGroup.h"
#include "Features/MenuEditor/Views/Designer/OutlineCell.h"

// The rows of the template library.

OutlineCell outlineCell(MenuGroup group);
OutlineCell outlineCell(const PluginSubGroup& plugin);
OutlineCell outlineCell(const MenuTemplate& menuTemplate);
