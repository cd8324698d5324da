// How long the file manager waits for our menu, beside that of its own actions.

#include "FileManager/Thunar/Thunarx.h"
#include "Platform/Base/Session/ExtensionRegistry.h"
#include "Tests/Support/SessionBus.h"
#include "Tests/Support/StatementCounter.h"
#include "Tests/Support/TestContainer.h"
#include "Tevolta_Plugin/FileManagerObject.h"

#include <algorithm>
#include <cstdio>
#include <QCoreApplication>
#include <QElapsedTimer>
#include <QFile>
#include <QProcess>

namespace {

const QString extension = "net.brenlow.Tevolta.pro.FinderSync";

/// A text file as Thunar hands it to its libraries.
struct ListedFile {
    // Has to stay the first member: GObject treats the address of the instance as that of its
    // parent, and pathOf casts back on the same ground.
    GObject object;
    gchar* path;

    static gchar* pathOf(ThunarxFileInfo* file)
    {
        return reinterpret_cast<ListedFile*>(file)->path;
    }
};
struct ListedFileClass {
    GObjectClass object;
};

// Fills the function table through which the library questions a file. The strings returned are
// newly allocated, even the constant ones, because the caller frees them.
void initializeFile(gpointer interface, gpointer)
{
    auto* file = static_cast<ThunarxFileInfoIface*>(interface);
    file->get_name
        = [](ThunarxFileInfo* file) { return g_path_get_basename(ListedFile::pathOf(file)); };
    file->get_uri = [](ThunarxFileInfo* file) {
        return g_filename_to_uri(ListedFile::pathOf(file), nullptr, nullptr);
    };
    file->get_parent_uri = [](ThunarxFileInfo* file) {
        // Freed on leaving the function, after the URI has been made from it.
        g_autofree auto* folder = g_path_get_dirname(ListedFile::pathOf(file));
        return g_filename_to_uri(folder, nullptr, nullptr);
    };
    file->get_uri_scheme = [](ThunarxFileInfo*) { return g_strdup("file"); };
    file->get_mime_type = [](ThunarxFileInfo*) { return g_strdup("text/plain"); };
    file->is_directory = [](ThunarxFileInfo*) { return gboolean(FALSE); };
    file->get_location
        = [](ThunarxFileInfo* file) { return g_file_new_for_path(ListedFile::pathOf(file)); };
}

GType listedFileType()
{
    // Registers the type on the first call and then returns the same one, since GObject refuses a
    // second type of the same name.
    static const auto type = [] {
        const auto type = g_type_register_static_simple(G_TYPE_OBJECT, "ListedFile",
            sizeof(ListedFileClass), nullptr, sizeof(ListedFile), nullptr, GTypeFlags(0));
        const GInterfaceInfo interface {
            initializeFile, nullptr, nullptr
        };
        // Has to happen before the first g_object_new, which sets up the class together with its
        // interfaces.
        g_type_add_interface_static(type, THUNARX_TYPE_FILE_INFO, &interface);
        return type;
    }();
    return type;
}

GList* makeFiles(const QTemporaryDir& folder, int count)
{
    // Prepending takes the same time however long the list is, while g_list_append walks to the
    // end each time. The list is therefore in reverse: for a count of 3 it holds 2.txt, 1.txt,
    // 0.txt.
    GList* files = nullptr;
    for (int number = 0; number < count; ++number) {
        const auto path = folder.filePath(QStringLiteral("%1.txt").arg(number));
        // Opening for writing creates the empty file, and the temporary closes it at the end of
        // the statement, so 30,000 files don't use up the descriptors.
        QFile(path).open(QIODevice::WriteOnly);
        auto* file = static_cast<ListedFile*>(g_object_new(listedFileType(), nullptr));
        file->path = g_strdup(path.toUtf8().constData());
        files = g_list_prepend(files, file);
    }
    return files;
}

/// Asks as Thunar does when a menu opens.
void printTimes(gpointer provider, GtkWidget* window, GList* files)
{
    QList<double> times;
    guint entries = 0;
    // An odd number of turns has a true middle: once the 21 times are sorted, index 10 has ten
    // before it and ten after it.
    for (int turn = 0; turn < 21; ++turn) {
        QElapsedTimer time;
        time.start();
        auto* items = thunarx_menu_provider_get_file_menu_items(
            THUNARX_MENU_PROVIDER(provider), window, files);
        // Read before the entries are counted and freed, so that work stays out of the time.
        times.append(double(time.nsecsElapsed()) / 1e6);
        // Holds the count of the last turn. An answer without entries is a null list, for which
        // g_list_length gives 0.
        entries = g_list_length(items);
        if (items)
            thunarx_menu_item_list_free(items);
    }
    std::ranges::sort(times);
    std::printf("%5u files, %-22s %2u entries: median %6.2f ms, slowest %6.2f ms\n",
        g_list_length(files), G_OBJECT_TYPE_NAME(provider), entries, times[10], times.last());
}

}

int main(int argc, char** argv)
{
    const TestContainer container;
    const QTemporaryDir folder;
    const SessionBus bus(folder.filePath("data"));
    const QCoreApplication application(argc, argv);
    // Waits for the helper to end, so its setting for the extension is made before the factory
    // lists the providers.
    QProcess::execute(
        Bundle::main().helperPrograms() + "/pluginkit", { "-e", "use", "-i", extension });
    gtk_init(&argc, &argv);
    auto* window = gtk_window_new(GTK_WINDOW_TOPLEVEL);

    auto* factory = thunarx_provider_factory_get_default();
    auto* providers = thunarx_provider_factory_list_providers(factory, THUNARX_TYPE_MENU_PROVIDER);
    std::printf("The goal is 100 ms for 30,000 files. Without entries the answer came too late.\n");
    for (const int count : { 1, 1000, 30'000 }) {
        auto* files = makeFiles(folder, count);
        // Every provider the factory found gets its own line for the same files, which lets ours
        // be compared with the others.
        for (auto* provider = providers; provider; provider = provider->next)
            printTimes(provider->data, window, files);
    }

    // The same objects in this process, where the statements can be counted.
    const StatementCounter statements;
    MenuPictures pictures;
    FileManagerHost host;
    FinderSync finderSync(host, pictures);
    FileManagerObject object(host, finderSync, pictures);
    // The counter has run since before the objects were made, so this is the cost of making them.
    // The later difference leaves it out: 12 here and 15 after the menu would print 12 and 3.
    const int whileLoading = statements.count();
    const auto rows = object.Menu("items", "file://" + folder.path(), {});
    std::printf("Database statements: %d while loading, %d for a menu of %d rows\n", whileLoading,
        statements.count() - whileLoading, static_cast<int>(rows.size()));
    ExtensionRegistry::endRunning(extension);
}
