#pragma once

#include "FileManager/Shared/MenuService.h"
#include "FileManager/Shared/ObjectPointer.h"

/// Makes a file manager's items of these rows, in a new list that the caller owns together with
/// them. `Host` names the types and functions of the file manager; `Clicked` tells its target()
/// when one of them is chosen.
template <class Host, class Clicked>
GList* menuItems(const std::vector<MenuRow>& rows, const std::shared_ptr<const Clicked>& clicked)
{
    struct Choice {
        gint64 tag;
        std::shared_ptr<const Clicked> clicked;

        static void run(typename Host::Item*, gpointer choice)
        {
            const auto* chosen = static_cast<Choice*>(choice);
            MenuService::click(chosen->tag, chosen->clicked->target());
        }
        static void destroy(gpointer choice, GClosure*) { delete static_cast<Choice*>(choice); }
    };

    std::vector<ObjectPointer<typename Host::Item>> items;
    std::vector<ObjectPointer<typename Host::Menu>> submenus(rows.size());
    for (const auto& row : rows) {
        items.emplace_back(Host::newItem(row, items.size(), *clicked));
        const auto parent = static_cast<size_t>(row.parent);
        if (row.parent < 0 || parent + 1 >= items.size())
            continue;
        if (!submenus[parent]) {
            submenus[parent].reset(Host::newMenu());
            Host::setSubmenu(items[parent].get(), submenus[parent].get());
        }
        Host::append(submenus[parent].get(), items.back().get());
    }

    GList* topLevel = nullptr;
    for (size_t position = 0; position < rows.size(); ++position) {
        const auto& row = rows[position];
        // A submenu is "activated" when it merely opens.
        if (!submenus[position] && row.isEnabled && !row.isSeparator)
            g_signal_connect_data(items[position].get(), "activate", G_CALLBACK(Choice::run),
                new Choice { row.tag, clicked }, Choice::destroy, GConnectFlags(0));
        if (row.parent < 0)
            topLevel = g_list_prepend(topLevel, items[position].release());
    }
    return g_list_reverse(topLevel);
}
