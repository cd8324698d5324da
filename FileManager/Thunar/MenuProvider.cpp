#include "FileManager/Thunar/MenuProvider.h"

#include "FileManager/Thunar/MenuItems.h"

namespace {

/// Thunar also asks at every key press, to look for shortcuts. Our entries have none, and a slow
/// answer would hold up each letter that is typed.
bool isLookingForShortcut()
{
    const std::unique_ptr<GdkEvent, void (*)(GdkEvent*)> event(
        gtk_get_current_event(), gdk_event_free);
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

GList* itemsFor(Selection selection)
{
    const auto kept = std::make_shared<const Selection>(std::move(selection));
    return menuItems(MenuService::menu(*kept), kept);
}

GList* fileItems(ThunarxMenuProvider*, GtkWidget*, GList* files)
{
    return isLookingForShortcut() ? nullptr : itemsFor(Selection::ofFiles(files));
}

GList* folderItems(ThunarxMenuProvider*, GtkWidget*, ThunarxFileInfo* folder)
{
    return isLookingForShortcut() ? nullptr : itemsFor(Selection::ofFolder(folder));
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
