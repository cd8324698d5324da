#include "FileManager/Thunar/MenuItems.h"

#include "FileManager/Thunar/XfceDesktop.h"

#include <algorithm>

namespace {

// Thunar's menu items know no separators; a row with a short line stands for one.
constexpr auto separatorLine = "────────";

/// What happens when an item is chosen. It belongs to the item's signal handler.
struct Choice {
    gint64 tag;
    std::shared_ptr<const Selection> selection;

    static void run(ThunarxMenuItem*, gpointer choice)
    {
        const auto* chosen = static_cast<Choice*>(choice);
        MenuService::click(chosen->tag, chosen->selection->target());
    }
    static void destroy(gpointer choice, GClosure*) { delete static_cast<Choice*>(choice); }
};

/// An underscore marks the shortcut letter; doubled it is an ordinary character.
std::string label(const std::string& title)
{
    std::string label;
    for (const char character : title)
        label.append(character == '_' ? 2 : 1, character);
    return label;
}

ObjectPointer<ThunarxMenuItem> menuItem(const MenuRow& row)
{
    const auto name = "Tevolta::" + std::to_string(row.tag);
    const auto text = row.isSeparator ? separatorLine : label(row.title);
    ObjectPointer<ThunarxMenuItem> item(thunarx_menu_item_new(
        name.c_str(), text.c_str(), "", row.icon.empty() ? nullptr : row.icon.c_str()));
    thunarx_menu_item_set_sensitive(item.get(), row.isEnabled && !row.isSeparator);
    return item;
}

}

GList* menuItems(const std::vector<MenuRow>& rows, std::shared_ptr<const Selection> selection)
{
    std::vector<ObjectPointer<ThunarxMenuItem>> items;
    std::vector<ObjectPointer<ThunarxMenu>> submenus(rows.size());
    for (const auto& row : rows) {
        items.push_back(menuItem(row));
        const auto parent = static_cast<size_t>(row.parent);
        if (row.parent < 0 || parent + 1 >= items.size())
            continue;
        if (!submenus[parent]) {
            submenus[parent].reset(thunarx_menu_new());
            thunarx_menu_item_set_menu(items[parent].get(), submenus[parent].get());
        }
        thunarx_menu_append_item(submenus[parent].get(), items.back().get());
    }

    GList* topLevel = nullptr;
    for (size_t position = 0; position < rows.size(); ++position) {
        const auto& row = rows[position];
        // A submenu is "activated" when it merely opens.
        if (!submenus[position] && row.isEnabled && !row.isSeparator)
            g_signal_connect_data(items[position].get(), "activate", G_CALLBACK(Choice::run),
                new Choice { row.tag, selection }, Choice::destroy, GConnectFlags(0));
        if (row.parent < 0) {
            if (XfceDesktop::isHost())
                XfceDesktop::adapt(items[position].get());
            topLevel = g_list_prepend(topLevel, items[position].release());
        }
    }
    return g_list_reverse(topLevel);
}
