/*
 * Holds what was clicked as references to Thunar's file objects, and turns them into addresses
 * when target is called. A background or a place is kept as the folder itself, while selected
 * files take the parent of the first one as their folder. comesFrom has to run before target,
 * which otherwise reports that the folder isn't shown.
 */
#include "FileManager/Thunar/Selection.h"

#include "FileManager/Shared/TakenText.h"
#include "FileManager/Thunar/ShownFolders.h"

namespace {

ObjectPointer<ThunarxFileInfo> keep(gpointer file)
{
    // The caller may free its list afterwards, so the selection needs a reference of its own.
    return ObjectPointer<ThunarxFileInfo>(THUNARX_FILE_INFO(g_object_ref(file)));
}

}

Selection Selection::ofFolder(ThunarxFileInfo* folder)
{
    Selection selection("container");
    selection.m_folder = keep(folder);
    return selection;
}

Selection Selection::ofPlace(ThunarxFileInfo* folder)
{
    Selection selection("sidebar");
    selection.m_folder = keep(folder);
    return selection;
}

Selection Selection::ofFiles(GList* files)
{
    Selection selection("items");
    for (auto* file = files; file; file = file->next)
        selection.m_files.push_back(keep(file->data));
    return selection;
}

void Selection::comesFrom(GtkWidget* window)
{
    constexpr auto property = "current-directory";
    // The desktop has one folder only.
    m_isFolderShown = true;
    // A window without this property is taken for the desktop and keeps the true from above.
    if (!g_object_class_find_property(G_OBJECT_GET_CLASS(window), property))
        return;
    ThunarxFileInfo* folder = nullptr;
    g_object_get(window, property, &folder, nullptr);
    // The reference that g_object_get hands out is ours to drop.
    const ObjectPointer<ThunarxFileInfo> shown(folder);
    // What a search has found doesn't hold new files.
    m_isFolderShown = !ShownFolders::isSearching(window) && shown
        && taken(thunarx_file_info_get_uri(shown.get())) == folderAddress();
}

std::string Selection::folderAddress() const
{
    if (m_folder)
        return taken(thunarx_file_info_get_uri(m_folder.get()));
    return m_files.empty() ? "" : taken(thunarx_file_info_get_parent_uri(m_files.front().get()));
}

MenuTarget Selection::target() const
{
    MenuTarget target {
        .kind = m_kind, .folder = folderAddress(), .isFolderShown = m_isFolderShown
    };
    for (const auto& file : m_files)
        target.add(taken(thunarx_file_info_get_uri(file.get())),
            thunarx_file_info_is_directory(file.get()));
    return target;
}
