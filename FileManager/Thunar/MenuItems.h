#pragma once

#include "FileManager/Shared/MenuService.h"
#include "FileManager/Thunar/Selection.h"

/// Thunar's items for these rows, in a new list that the caller owns together with the items.
GList* menuItems(
    const std::vector<MenuRow>& rows, const std::shared_ptr<const Selection>& selection);
