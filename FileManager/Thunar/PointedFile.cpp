#include "FileManager/Thunar/PointedFile.h"

#include "FileManager/Thunar/Thunarx.h"

#include <dlfcn.h>
#include <gdk/gdkx.h>
#include <optional>

namespace {

constexpr auto objectPath = "/net/brenlow/Tevolta/pro/Thunar";
constexpr auto interfaceDescription = R"(<node>
    <interface name="net.brenlow.Tevolta.pro.Thunar">
        <method name="SelectFileAt">
            <arg name="window" type="u" direction="in"/>
            <arg name="x" type="i" direction="in"/>
            <arg name="y" type="i" direction="in"/>
            <arg name="isSelected" type="b" direction="out"/>
        </method>
    </interface>
</node>)";

struct PathFree {
    void operator()(GtkTreePath* path) const { gtk_tree_path_free(path); }
};
using Path = std::unique_ptr<GtkTreePath, PathFree>;

bool isA(GtkWidget* widget, const char* typeName)
{
    const auto type = g_type_from_name(typeName);
    return type && g_type_is_a(G_OBJECT_TYPE(widget), type);
}

/// Of the view with icons. Thunar brings its library along; a version without it has none of them.
template <class Function> Function* iconViewFunction(const char* name)
{
    return reinterpret_cast<Function*>(dlsym(RTLD_DEFAULT, name));
}

std::optional<bool> selectIcon(GtkWidget* view, int x, int y)
{
    auto* toIcons = iconViewFunction<void(GtkWidget*, gint, gint, gint*, gint*)>(
        "exo_icon_view_widget_to_icon_coords");
    auto* itemAt
        = iconViewFunction<gboolean(GtkWidget*, gint, gint, GtkTreePath**, GtkCellRenderer**)>(
            "exo_icon_view_get_item_at_pos");
    auto* isSelected
        = iconViewFunction<gboolean(GtkWidget*, GtkTreePath*)>("exo_icon_view_path_is_selected");
    auto* unselectAll = iconViewFunction<void(GtkWidget*)>("exo_icon_view_unselect_all");
    auto* select = iconViewFunction<void(GtkWidget*, GtkTreePath*)>("exo_icon_view_select_path");
    if (!toIcons || !itemAt || !isSelected || !unselectAll || !select)
        return std::nullopt;

    toIcons(view, x, y, &x, &y);
    GtkTreePath* found = nullptr;
    if (!itemAt(view, x, y, &found, nullptr))
        return false;
    const Path path(found);
    if (!isSelected(view, path.get())) {
        unselectAll(view);
        select(view, path.get());
    }
    return isSelected(view, path.get());
}

/// Only the names have an icon before them.
bool showsNames(GtkTreeViewColumn* column)
{
    auto* cells = gtk_cell_layout_get_cells(GTK_CELL_LAYOUT(column));
    const auto count = g_list_length(cells);
    g_list_free(cells);
    return count > 1;
}

bool selectRow(GtkTreeView* view, int x, int y)
{
    gtk_tree_view_convert_widget_to_bin_window_coords(view, x, y, &x, &y);
    GtkTreePath* found = nullptr;
    GtkTreeViewColumn* column = nullptr;
    if (!gtk_tree_view_get_path_at_pos(view, x, y, &found, &column, nullptr, nullptr))
        return false;
    const Path path(found);
    auto* selection = gtk_tree_view_get_selection(view);
    if (!gtk_tree_selection_path_is_selected(selection, path.get())) {
        // Beside its name such a file counts as free area.
        if (!showsNames(column))
            return false;
        gtk_tree_selection_unselect_all(selection);
        gtk_tree_selection_select_path(selection, path.get());
    }
    return gtk_tree_selection_path_is_selected(selection, path.get());
}

/// A walk through a window to the widget that shows files at a point of it.
struct Search {
    GtkWidget* window;
    int x;
    int y;
    /// Nothing when the files there are shown in a way that is unknown here.
    std::optional<bool> isSelected = false;

    static void visit(GtkWidget* widget, gpointer data)
    {
        auto& search = *static_cast<Search*>(data);
        int x = 0;
        int y = 0;
        if (!gtk_widget_get_mapped(widget)
            || !gtk_widget_translate_coordinates(search.window, widget, search.x, search.y, &x, &y))
            return;
        const bool isHit = x >= 0 && y >= 0 && x < gtk_widget_get_allocated_width(widget)
            && y < gtk_widget_get_allocated_height(widget);
        if (isHit && isA(widget, "ThunarStandardView"))
            search.isSelected = std::nullopt;
        const bool isAmongFiles = !search.isSelected;
        if (isHit && isAmongFiles && GTK_IS_TREE_VIEW(widget))
            search.isSelected = selectRow(GTK_TREE_VIEW(widget), x, y);
        else if (isHit && isAmongFiles && isA(widget, "ExoIconView"))
            search.isSelected = selectIcon(widget, x, y);
        else if (GTK_IS_CONTAINER(widget))
            gtk_container_forall(GTK_CONTAINER(widget), visit, data);
    }
};

/// Nothing when that can't be told. The point is in the server's pixels.
std::optional<bool> selectFileAt(guint32 windowId, int x, int y)
{
    auto* display = gdk_display_get_default();
    auto* window = GDK_IS_X11_DISPLAY(display)
        ? gdk_x11_window_lookup_for_display(display, windowId)
        : nullptr;
    gpointer widget = nullptr;
    if (window)
        gdk_window_get_user_data(window, &widget);
    if (!GTK_IS_WINDOW(widget) || !isA(GTK_WIDGET(widget), "ThunarWindow"))
        return std::nullopt;
    int left = 0;
    int top = 0;
    gdk_window_get_origin(window, &left, &top);
    const auto scale = gdk_window_get_scale_factor(window);
    Search search { GTK_WIDGET(widget), x / scale - left, y / scale - top };
    Search::visit(search.window, &search);
    return search.isSelected;
}

void answer(GDBusConnection*, const gchar*, const gchar*, const gchar*, const gchar*,
    GVariant* arguments, GDBusMethodInvocation* call, gpointer)
{
    guint32 window = 0;
    gint32 x = 0;
    gint32 y = 0;
    g_variant_get(arguments, "(uii)", &window, &x, &y);
    if (const auto isSelected = selectFileAt(window, x, y))
        g_dbus_method_invocation_return_value(call, g_variant_new("(b)", gboolean(*isSelected)));
    else
        g_dbus_method_invocation_return_error_literal(
            call, G_DBUS_ERROR, G_DBUS_ERROR_NOT_SUPPORTED, "Unknown window or view");
}

}

void PointedFile::serve()
{
    // Thunar keeps the connection, and the object on it, until it ends.
    const ObjectPointer<GDBusConnection> bus(g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr));
    auto* description = g_dbus_node_info_new_for_xml(interfaceDescription, nullptr);
    static const GDBusInterfaceVTable functions { answer, nullptr, nullptr, {} };
    if (bus)
        g_dbus_connection_register_object(bus.get(), objectPath, description->interfaces[0],
            &functions, nullptr, nullptr, nullptr);
    g_dbus_node_info_unref(description);
}
