#pragma once

#include "Core/Data/MenuItem.h"

#include <QImage>

/// What one row of the designer shows. Making it may ask the database for the item's plugin, so
/// keep it for as long as the row stays the same.
class MenuDesignerCellViewModel {
public:
    /// `parentEnabled` is false when anything that the row lies in is switched off.
    MenuDesignerCellViewModel(const MenuItem& menuItem, bool parentEnabled, bool showSeparator);

    /// 16 points wide; loaded when the row is first painted.
    std::optional<QImage> icon() const;

    QString title;
    bool isEnabled;
    bool showSeparator;

private:
    MenuItem m_menuItem;
};
