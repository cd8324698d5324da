/*
 * Turns the view model of an item into the values that its row is painted from; a missing icon
 * becomes a null image, and a disabled item is faint.
 */
#include "Features/MenuEditor/Views/Designer/MenuDesignerCell.h"

#include "Core/UI/RowIcon.h"
#include "Features/MenuEditor/ViewModels/MenuDesignerCellViewModel.h"

OutlineCell outlineCell(const MenuDesignerCellViewModel& item)
{
    return {
        .title = item.title,
        .titleX = 26,
        .icon = rowIcon(item.icon().value_or(QImage())),
        .iconX = 4,
        .isFaint = !item.isEnabled,
        .hasSeparatorLine = item.showSeparator,
    };
}
