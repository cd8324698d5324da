#include "FileManager/Thunar/MenuProvider.h"

#include "FileManager/Shared/TakenText.h"
#include "FileManager/Thunar/MenuItems.h"
#include "FileManager/Thunar/XfceDesktop.h"

#include <optional>

namespace {

using Event = std::unique_ptr<GdkEvent, void (*)(GdkEvent*)>;

Event currentEvent() { return Event(gtk_get_current_event(), gdk_event_free); }

/// Thunar also asks at every key press, to look for shortcuts. Our entries have none, and a slow
/// answer would hold up each letter that is typed.
bool isLookingForShortcut()
{
    const auto event = currentEvent();
    if (!event || gdk_event_get_event_type(event.get()) != GDK_KEY_PRESS)
        return false;
    guint key = 0;
    GdkModifierType modifiers {};
    gdk_event_get_keyval(event.get(), &key);
    gdk_event_get_state(event.get(), &modifiers);
    const bool opensMenu
        = key == GDK_KEY_Menu || (key == GDK_KEY_F10 && (modifiers & GDK_SHIFT_MASK));
    return !opensMenu;
}

/// Side pane and path bar pass the place that was clicked like a selected file. Something is to
/// happen in it, not to it.
bool isAskingForPlace()
{
    const auto event = currentEvent();
    auto* widget = event ? gtk_get_event_widget(event.get()) : nullptr;
    // Keys arrive at the window.
    if (GTK_IS_WINDOW(widget))
        widget = gtk_window_get_focus(GTK_WINDOW(widget));
    for (const auto* name : { "ThunarSidePane", "ThunarLocationBar" }) {
        const auto type = g_type_from_name(name);
        if (widget && type && gtk_widget_get_ancestor(widget, type))
            return true;
    }
    return false;
}

gint compareNames(gconstpointer left, gconstpointer right)
{
    const auto key = [](gconstpointer icon) {
        auto* file = THUNARX_FILE_INFO(const_cast<gpointer>(icon));
        const auto name
            = taken(g_filename_display_name(taken(thunarx_file_info_get_name(file)).c_str()));
        return taken(g_utf8_collate_key_for_filename(name.c_str(), -1));
    };
    return key(left).compare(key(right));
}

/// Xfce's desktop shows home folder, disks and the like as icons beside its files. It names first
/// what was selected last, so three chapters would be joined backwards.
std::optional<Selection> selectedIcons(GList* icons)
{
    GList* files = nullptr;
    for (auto* icon = icons; icon; icon = icon->next) {
        if (XfceDesktop::isFile(THUNARX_FILE_INFO(icon->data)))
            files = g_list_append(files, icon->data);
    }
    files = g_list_sort(files, compareNames);
    std::optional<Selection> selection;
    if (files)
        selection = Selection::ofFiles(files);
    else if (!icons->next)
        selection = Selection::ofPlace(THUNARX_FILE_INFO(icons->data));
    g_list_free(files);
    return selection;
}

GList* itemsFor(Selection selection, GtkWidget* window)
{
    selection.comesFrom(window);
    const auto kept = std::make_shared<const Selection>(std::move(selection));
    return menuItems(MenuService::menu(kept->target()), kept);
}

GList* fileItems(ThunarxMenuProvider*, GtkWidget* window, GList* files)
{
    if (isLookingForShortcut() || !files)
        return nullptr;
    if (XfceDesktop::isHost()) {
        auto selection = selectedIcons(files);
        return selection ? itemsFor(std::move(*selection), window) : nullptr;
    }
    return itemsFor(isAskingForPlace() ? Selection::ofPlace(THUNARX_FILE_INFO(files->data))
                                       : Selection::ofFiles(files),
        window);
}

GList* folderItems(ThunarxMenuProvider*, GtkWidget* window, ThunarxFileInfo* folder)
{
    // A window that isn't on the screen yet asks for buttons of its tool bar. It takes none of
    // ours, and would open later.
    if (isLookingForShortcut() || !gtk_widget_get_mapped(window))
        return nullptr;
    return itemsFor(Selection::ofFolder(folder), window);
}

void initializeInterface(gpointer interface, gpointer)
{
    auto* provider = static_cast<ThunarxMenuProviderIface*>(interface);
    provider->get_file_menu_items = fileItems;
    provider->get_folder_menu_items = folderItems;
}

}

GType registerMenuProvider(ThunarxProviderPlugin* plugin)
{
    GTypeInfo type {};
    type.class_size = sizeof(GObjectClass);
    type.instance_size = sizeof(GObject);
    const auto provider = thunarx_provider_plugin_register_type(
        plugin, G_TYPE_OBJECT, "TevoltaMenuProvider", &type, GTypeFlags(0));

    const GInterfaceInfo interface {
        initializeInterface, nullptr, nullptr
    };
    thunarx_provider_plugin_add_interface(plugin, provider, THUNARX_TYPE_MENU_PROVIDER, &interface);
    return provider;
}
