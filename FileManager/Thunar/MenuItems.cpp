/*
 * Builds Thunar's menu items by handing the shared template the calls of thunarx that make, nest
 * and append them. On the desktop, the items of the finished list then go through XfceDesktop as
 * well.
 */
#include "FileManager/Thunar/MenuItems.h"

#include "FileManager/Shared/MenuItems.h"
#include "FileManager/Thunar/XfceDesktop.h"

namespace {

struct Thunar {
    using Item = ThunarxMenuItem;
    using Menu = ThunarxMenu;

    static Item* newItem(const MenuRow& row, size_t, const Selection&)
    {
        auto* item = thunarx_menu_item_new(("Tevolta::" + std::to_string(row.tag)).c_str(),
            row.label().c_str(), "", row.icon.empty() ? nullptr : row.icon.c_str());
        // A separator is shown as a line of text, so it is greyed out to keep it from being
        // chosen.
        thunarx_menu_item_set_sensitive(item, row.isEnabled && !row.isSeparator);
        return item;
    }
    static constexpr auto newMenu = thunarx_menu_new;
    static constexpr auto setSubmenu = thunarx_menu_item_set_menu;
    static constexpr auto append = thunarx_menu_append_item;
};

}

GList* menuItems(
    const std::vector<MenuRow>& rows, const std::shared_ptr<const Selection>& selection)
{
    // The explicit argument picks the shared template. Without it this function would call itself
    // without end.
    auto* items = menuItems<Thunar>(rows, selection);
    if (XfceDesktop::isHost()) {
        for (auto* item = items; item; item = item->next)
            XfceDesktop::adapt(THUNARX_MENU_ITEM(item->data));
    }
    return items;
}
