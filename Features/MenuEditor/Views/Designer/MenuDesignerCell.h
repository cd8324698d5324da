#pragma once

#include "Features/MenuEditor/Views/Designer/OutlineCell.h"

class MenuDesignerCellViewModel;

/// The row of an item in the designer.
OutlineCell outlineCell(const MenuDesignerCellViewModel& item);
