/*
 * Finds the file under a point of the screen and selects it. selectFileAt turns the number of an X
 * window into Thunar's window, and Search walks down its widgets with the point until it meets a
 * folder's view and, within that, a list or an icon view. There selectRow or selectIcon decides,
 * and after a hit the view is made current before the selected files are read. Thunar's types and
 * the icon view's functions are looked up by name at run time.
 */
#include "FileManager/Thunar/PointedFile.h"

#include "FileManager/Shared/TakenText.h"
#include "FileManager/Thunar/Thunarx.h"

#include <dlfcn.h>
#include <gdk/gdkx.h>

namespace {

struct PathFree {
    void operator()(GtkTreePath* path) const { gtk_tree_path_free(path); }
};
using Path = std::unique_ptr<GtkTreePath, PathFree>;

bool isA(GtkWidget* widget, const char* typeName)
{
    // A name that isn't registered gives 0, and then no widget of that type can exist yet.
    const auto type = g_type_from_name(typeName);
    return type && g_type_is_a(G_OBJECT_TYPE(widget), type);
}

/// Of the view with icons. Thunar brings its library along; a version without it has none of them.
template <class Function> Function* iconViewFunction(const char* name)
{
    // Searches the libraries that the process has loaded already, and gives null for a function
    // that none of them has.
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
    // All five are checked before the first is called, so a missing one leaves the selection as it
    // was.
    if (!toIcons || !itemAt || !isSelected || !unselectAll || !select)
        return std::nullopt;

    // The coordinates go in by value and come out by address, so x and y can be converted in
    // place.
    toIcons(view, x, y, &x, &y);
    GtkTreePath* found = nullptr;
    if (!itemAt(view, x, y, &found, nullptr))
        return false;
    const Path path(found);
    // A file that is selected already keeps the others that are selected with it, so that a click
    // on one of several stands for all of them.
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
    // Rows are looked up in coordinates of the bin window, which begins below the column headers.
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
    // Asked anew, because a tree selection can refuse a row.
    return gtk_tree_selection_path_is_selected(selection, path.get());
}

/// A window can show two folders beside each other. Its commands go to the one that was pressed
/// last, whichever has the keys.
void makeCurrent(GtkWidget* view)
{
    // Presses of this button do nothing else, and with Control they change no selection.
    constexpr guint unusedButton = 10;
    const std::unique_ptr<GdkEvent, decltype(&gdk_event_free)> press(
        gdk_event_new(GDK_BUTTON_PRESS), gdk_event_free);
    // A real press on a row comes with the bin window of the list, so the made-up one has to name
    // it too.
    auto* window = GTK_IS_TREE_VIEW(view) ? gtk_tree_view_get_bin_window(GTK_TREE_VIEW(view))
                                          : gtk_widget_get_window(view);
    // Freeing the event drops a reference to its window, so it needs one of its own.
    press->button.window = GDK_WINDOW(g_object_ref(window));
    press->button.button = unusedButton;
    press->button.state = GDK_CONTROL_MASK;
    gboolean isHandled = FALSE;
    g_signal_emit_by_name(view, "button-press-event", press.get(), &isHandled);
    gtk_widget_grab_focus(view);
}

std::vector<std::string> selectedFiles(GtkWidget* folder)
{
    constexpr auto property = "selected-files";
    const auto* known = g_object_class_find_property(G_OBJECT_GET_CLASS(folder), property);
    // The type is compared as well as the name: the loop below takes each element for a
    // ThunarxFileInfo, and a list of anything else would break it.
    if (!known || known->value_type != THUNARX_TYPE_FILE_INFO_LIST)
        return {};
    GList* files = nullptr;
    g_object_get(folder, property, &files, nullptr);
    std::vector<std::string> addresses;
    for (auto* file = files; file; file = file->next)
        addresses.push_back(taken(thunarx_file_info_get_uri(THUNARX_FILE_INFO(file->data))));
    // Ends the references to the files along with the list, which is why the addresses are copied
    // first.
    thunarx_file_info_list_free(files);
    return addresses;
}

/// A walk through a window to the widget that shows files at a point of it.
struct Search {
    GtkWidget* window;
    int x;
    int y;
    GtkWidget* folder = nullptr;
    /// Nothing when the files there are shown in a way that is unknown here.
    std::optional<bool> isSelected = false;

    static void visit(GtkWidget* widget, gpointer data)
    {
        auto& search = *static_cast<Search*>(data);
        int x = 0;
        int y = 0;
        // Tabs in the background aren't mapped, but may cover the same area as the one in front
        // and would be hit too.
        if (!gtk_widget_get_mapped(widget)
            || !gtk_widget_translate_coordinates(search.window, widget, search.x, search.y, &x, &y))
            return;
        const bool isHit = x >= 0 && y >= 0 && x < gtk_widget_get_allocated_width(widget)
            && y < gtk_widget_get_allocated_height(widget);
        // From here on a list counts as one of files. Until then isSelected holds false, which is
        // a value, so that a tree in the side pane is passed over by the test below.
        if (isHit && isA(widget, "ThunarStandardView")) {
            search.folder = widget;
            search.isSelected = std::nullopt;
        }
        const bool isView = isHit && !search.isSelected
            && (GTK_IS_TREE_VIEW(widget) || isA(widget, "ExoIconView"));
        if (!isView) {
            // Unlike foreach, forall also reaches the children that a container has made for
            // itself.
            if (GTK_IS_CONTAINER(widget))
                gtk_container_forall(GTK_CONTAINER(widget), visit, data);
            return;
        }
        search.isSelected = GTK_IS_TREE_VIEW(widget) ? selectRow(GTK_TREE_VIEW(widget), x, y)
                                                     : selectIcon(widget, x, y);
        if (search.isSelected.value_or(false))
            makeCurrent(widget);
    }
};

}

std::optional<PointedFile> selectFileAt(guint32 windowId, int x, int y)
{
    auto* display = gdk_display_get_default();
    // The number names a window on X11 only. With another kind of display the window stays null,
    // and the caller gets no answer.
    auto* window = GDK_IS_X11_DISPLAY(display)
        ? gdk_x11_window_lookup_for_display(display, windowId)
        : nullptr;
    gpointer widget = nullptr;
    if (window)
        gdk_window_get_user_data(window, &widget);
    // The user data of a GDK window is the widget it belongs to. It is still null here if the
    // number is unknown to this process, which the check refuses as well.
    if (!GTK_IS_WINDOW(widget) || !isA(GTK_WIDGET(widget), "ThunarWindow"))
        return std::nullopt;
    int left = 0;
    int top = 0;
    gdk_window_get_origin(window, &left, &top);
    const auto scale = gdk_window_get_scale_factor(window);
    // The point comes in pixels of the server, while GTK counts in scaled units. With a scale of
    // 2, x = 1000 and a window that begins at 300, it is 1000 / 2 - 300 = 200 within the window.
    Search search { GTK_WIDGET(widget), x / scale - left, y / scale - top };
    Search::visit(search.window, &search);
    if (!search.isSelected)
        return std::nullopt;
    // A point outside the files, such as one on the tool bar, still has the false that Search
    // began with.
    if (!*search.isSelected)
        return PointedFile();
    return PointedFile { true, selectedFiles(search.folder) };
}
