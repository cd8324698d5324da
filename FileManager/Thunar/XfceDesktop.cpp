/*
 * Rewrites extension menu items in place, so that a desktop that draws flat rows with themed icons
 * can still offer all of them. adapt() swaps an icon's path for a name and connects an item that
 * has a submenu to openSubmenu(). That builds GTK widgets from the Thunarx tree through gtkMenu()
 * and gtkMenuItem(), which call each other for nested levels. isHost() and isFile() only answer
 * questions and change nothing.
 */
#include "FileManager/Thunar/XfceDesktop.h"

#include <filesystem>
#include <set>

namespace {

// g_object_get gives a copy of a string or a new reference to an object, so the caller owns the
// result. An unset property gives null.
template <class T> T* property(gpointer object, const char* name)
{
    T* value = nullptr;
    g_object_get(object, name, &value, nullptr);
    return value;
}

using Text = std::unique_ptr<gchar, decltype(&g_free)>;

Text text(ThunarxMenuItem* item, const char* name)
{
    return { property<gchar>(item, name), g_free };
}

ObjectPointer<ThunarxMenu> submenu(ThunarxMenuItem* item)
{
    return ObjectPointer<ThunarxMenu>(property<ThunarxMenu>(item, "menu"));
}

GtkWidget* gtkMenu(ThunarxMenu* menu);

GtkWidget* gtkMenuItem(ThunarxMenuItem* item)
{
    auto* widget = gtk_image_menu_item_new_with_mnemonic(text(item, "label").get());
    if (const auto path = text(item, "icon")) {
        // Items below the top level still carry a path here, as adapt() changes only the item it
        // is given.
        const ObjectPointer<GFile> file(g_file_new_for_path(path.get()));
        const ObjectPointer<GIcon> icon(g_file_icon_new(file.get()));
        gtk_image_menu_item_set_image(
            GTK_IMAGE_MENU_ITEM(widget), gtk_image_new_from_gicon(icon.get(), GTK_ICON_SIZE_MENU));
    }
    // The handler holds a reference to the item, released with the closure, because the widget may
    // outlive the menu it was built from. Swapped, so that the item comes as the first argument.
    if (const auto menu = submenu(item))
        gtk_menu_item_set_submenu(GTK_MENU_ITEM(widget), gtkMenu(menu.get()));
    else
        g_signal_connect_data(
            widget, "activate", G_CALLBACK(thunarx_menu_item_activate), g_object_ref(item),
            [](gpointer kept, GClosure*) { g_object_unref(kept); }, G_CONNECT_SWAPPED);
    gtk_widget_set_sensitive(widget, thunarx_menu_item_get_sensitive(item));
    return widget;
}

GtkWidget* gtkMenu(ThunarxMenu* menu)
{
    auto* widget = gtk_menu_new();
    auto* items = thunarx_menu_get_items(menu);
    for (auto* item = items; item; item = item->next)
        gtk_menu_shell_append(GTK_MENU_SHELL(widget), gtkMenuItem(THUNARX_MENU_ITEM(item->data)));
    thunarx_menu_item_list_free(items);
    gtk_widget_show_all(widget);
    return widget;
}

/// The desktop finds icons by name only, so their folder becomes one in which GTK looks for them.
std::string iconName(const std::filesystem::path& path)
{
    static std::set<std::filesystem::path> folders;
    const auto folder = path.parent_path();
    // True only the first time a folder is seen, so the search path doesn't grow with each menu.
    if (folders.insert(folder).second)
        gtk_icon_theme_append_search_path(gtk_icon_theme_get_default(), folder.c_str());
    // Symbols have two endings.
    const auto file = path.filename().string();
    // Cuts at the first dot: "/a/lock.symbolic.png" gives "lock".
    return file.substr(0, file.find('.'));
}

void openSubmenu(ThunarxMenuItem* item)
{
    auto* widget = gtkMenu(submenu(item).get());
    // Nothing else owns this menu. GTK sends the signal after the chosen item has run, and also
    // when the menu is dismissed.
    g_signal_connect(widget, "selection-done", G_CALLBACK(gtk_widget_destroy), nullptr);
    gtk_menu_popup_at_pointer(GTK_MENU(widget), nullptr);
}

}

bool XfceDesktop::isHost() { return g_strcmp0(g_get_prgname(), "xfdesktop") == 0; }

bool XfceDesktop::isFile(ThunarxFileInfo* icon)
{
    const auto* desktop = g_get_user_special_dir(G_USER_DIRECTORY_DESKTOP);
    const Text parent(thunarx_file_info_get_parent_uri(icon), g_free);
    // Either may be missing: an account without a desktop folder, or an icon without a parent.
    if (!desktop || !parent)
        return false;
    const ObjectPointer<GFile> folder(g_file_new_for_path(desktop));
    const ObjectPointer<GFile> place(g_file_new_for_uri(parent.get()));
    return g_file_equal(folder.get(), place.get());
}

void XfceDesktop::adapt(ThunarxMenuItem* item)
{
    if (const auto path = text(item, "icon"))
        g_object_set(item, "icon", iconName(path.get()).c_str(), nullptr);
    // For one call per item: a second one would add another arrow and another handler.
    if (submenu(item)) {
        const auto label = text(item, "label").get() + std::string(" ▸");
        g_object_set(item, "label", label.c_str(), nullptr);
        g_signal_connect(item, "activate", G_CALLBACK(openSubmenu), nullptr);
    }
}
