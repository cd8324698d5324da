/*
 * Walks through the widgets of Thunar's windows to find the views that show folders. The function
 * all lists their addresses, and select takes the first mapped view that shows the files' folder
 * and isn't in a search. New files may not be in the model of the view yet, so select leaves a
 * Waiting to a timer, which looks again until each name is there or the looks run out. It
 * therefore returns before anything is selected, and the timer owns the reference to the view and
 * the names from then on.
 */
#include "FileManager/Thunar/ShownFolders.h"

#include "FileManager/Shared/TakenText.h"
#include "FileManager/Thunar/Thunarx.h"

#include <algorithm>
#include <unordered_set>

namespace {

using File = ObjectPointer<GFile>;
using Names = std::unordered_set<std::string>;

/// A part of a window that shows a folder.
struct View {
    ObjectPointer<GtkWidget> widget;
    File folder;
};

File shownFolder(GtkWidget* view)
{
    ThunarxFileInfo* folder = nullptr;
    g_object_get(view, "current-directory", &folder, nullptr);
    const ObjectPointer<ThunarxFileInfo> shown(folder);
    // The location is a new reference, which File takes over. It is null while the view has no
    // folder.
    return File(shown ? thunarx_file_info_get_location(shown.get()) : nullptr);
}

void collectViews(GtkWidget* widget, gpointer data)
{
    const auto type = g_type_from_name("ThunarStandardView");
    if (type && g_type_is_a(G_OBJECT_TYPE(widget), type)) {
        // A view without a folder is left out, so the folder of a View is never null. The
        // comparison and the address further down rely on that.
        if (auto folder = shownFolder(widget))
            static_cast<std::vector<View>*>(data)->push_back(
                { ObjectPointer<GtkWidget>(GTK_WIDGET(g_object_ref(widget))), std::move(folder) });
    } else if (GTK_IS_CONTAINER(widget)) {
        // Goes through hidden tabs too; whoever needs a view in sight has to check that it is
        // mapped.
        gtk_container_forall(GTK_CONTAINER(widget), collectViews, data);
    }
}

bool hasKeys(const View& view)
{
    auto* window = gtk_widget_get_toplevel(view.widget.get());
    auto* focus = GTK_IS_WINDOW(window) ? gtk_window_get_focus(GTK_WINDOW(window)) : nullptr;
    // The focus of a window is remembered while another window is active, so this also finds the
    // view that had the keys in a window behind.
    return focus && gtk_widget_is_ancestor(focus, view.widget.get());
}

std::vector<View> views()
{
    std::vector<View> views;
    auto* application = g_application_get_default();
    if (!GTK_IS_APPLICATION(application))
        return views;
    // The one that had the keys last is the first, of the windows as well as within each of them:
    // it can show two folders beside each other.
    for (auto* window = gtk_application_get_windows(GTK_APPLICATION(application)); window;
         window = window->next) {
        const auto others = std::ssize(views);
        collectViews(GTK_WIDGET(window->data), &views);
        // Moves views within their own window only. With A and B in the first window, C and D in
        // the second and the focus in D, the order becomes A, B, D, C.
        std::stable_partition(views.begin() + others, views.end(), hasKeys);
    }
    return views;
}

/// The files of the view that it knows by now, as it keeps them itself.
std::vector<ObjectPointer<ThunarxFileInfo>> known(GtkWidget* view, const Names& names)
{
    std::vector<ObjectPointer<ThunarxFileInfo>> found;
    GtkTreeModel* rows = nullptr;
    g_object_get(gtk_bin_get_child(GTK_BIN(view)), "model", &rows, nullptr);
    // Takes over the reference that g_object_get returned; rows remains usable as long as model
    // lives.
    const ObjectPointer<GtkTreeModel> model(rows);
    int column = 0;
    const auto count = model ? gtk_tree_model_get_n_columns(rows) : 0;
    // The column with the files is found by its type, not by a fixed number. If there is none,
    // column ends up equal to count and no row is read.
    while (column < count
        && !g_type_is_a(gtk_tree_model_get_column_type(rows, column), THUNARX_TYPE_FILE_INFO))
        ++column;
    GtkTreeIter row;
    bool isRow = column < count && gtk_tree_model_get_iter_first(rows, &row);
    for (; isRow; isRow = gtk_tree_model_iter_next(rows, &row)) {
        ThunarxFileInfo* info = nullptr;
        gtk_tree_model_get(rows, &row, column, &info, -1);
        // gtk_tree_model_get adds a reference to an object that it returns, and this one gives it
        // back for rows that don't match.
        ObjectPointer<ThunarxFileInfo> file(info);
        if (file && names.contains(taken(thunarx_file_info_get_name(info))))
            found.push_back(std::move(file));
    }
    return found;
}

/// Thunar hears of new files from the system, a moment later.
struct Waiting {
    // A reference, because the tab may be closed while the timer still runs.
    ObjectPointer<GtkWidget> view;
    Names names;
    // With a pause of 100 ms between the looks, it gives up after about three seconds.
    int looksLeft = 30;

    // The result goes back to the timer: true asks for another look, false ends it and deletes
    // this object.
    bool look()
    {
        const auto found = known(view.get(), names);
        // Nothing is selected until all names are there. They are a set, so an address that was
        // given twice doesn't count twice.
        if (found.size() < names.size())
            return --looksLeft > 0 && gtk_widget_get_mapped(view.get());
        GList* list = nullptr;
        // The list borrows the files from found, so only its links are freed below.
        for (const auto& file : found)
            list = g_list_prepend(list, file.get());
        g_object_set(view.get(), "selected-files", list, nullptr);
        g_list_free(list);
        return false;
    }
};

/// The field for the path turns into that for a search.
void lookForSearch(GtkWidget* widget, gpointer isSearching)
{
    const auto type = g_type_from_name("ThunarPathEntry");
    if (type && g_type_is_a(G_OBJECT_TYPE(widget), type)) {
        const auto* icon = gtk_entry_get_icon_name(GTK_ENTRY(widget), GTK_ENTRY_ICON_PRIMARY);
        // A field that is hidden may keep its icon, so it has to be mapped to count.
        if (gtk_widget_get_mapped(widget) && g_strcmp0(icon, "system-search") == 0)
            *static_cast<bool*>(isSearching) = true;
    } else if (GTK_IS_CONTAINER(widget)) {
        gtk_container_forall(GTK_CONTAINER(widget), lookForSearch, isSearching);
    }
}

}

std::vector<std::string> ShownFolders::all()
{
    std::vector<std::string> addresses;
    for (const auto& view : views())
        addresses.push_back(taken(g_file_get_uri(view.folder.get())));
    return addresses;
}

GtkWindow* ShownFolders::select(const std::vector<std::string>& files)
{
    Names names;
    File folder;
    for (const auto& address : files) {
        const File file(g_file_new_for_uri(address.c_str()));
        names.insert(taken(g_file_get_basename(file.get())));
        // The files are expected to share a folder; if they don't, that of the last one counts. An
        // empty list leaves it null.
        folder.reset(g_file_get_parent(file.get()));
    }
    if (!folder)
        return nullptr;
    for (auto& view : views()) {
        if (!gtk_widget_get_mapped(view.widget.get())
            || !g_file_equal(view.folder.get(), folder.get()))
            continue;
        auto* widget = gtk_widget_get_toplevel(view.widget.get());
        if (isSearching(widget))
            continue;
        auto* window = GTK_WINDOW(widget);
        // Thunar stands still for seconds when it is to select thousands.
        constexpr size_t mostFiles = 1000;
        // The window is still returned, so that a caller can bring it to the front: 1000 files get
        // selected, 1001 don't.
        if (files.size() > mostFiles)
            return window;
        constexpr guint pause = 100;
        // Both view and names are moved away here, so the loop must not go on afterwards. The last
        // function deletes the Waiting however the timer ends.
        g_timeout_add_full(
            G_PRIORITY_DEFAULT, pause,
            [](gpointer waiting) { return gboolean(static_cast<Waiting*>(waiting)->look()); },
            new Waiting { std::move(view.widget), std::move(names) },
            [](gpointer waiting) { delete static_cast<Waiting*>(waiting); });
        return window;
    }
    return nullptr;
}

bool ShownFolders::isSearching(GtkWidget* window)
{
    bool isSearching = false;
    lookForSearch(window, &isSearching);
    return isSearching;
}
