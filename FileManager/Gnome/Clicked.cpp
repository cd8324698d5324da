/*
 * Sorts what a file manager hands over, a folder or a list of selected objects, and later turns it
 * into the addresses of a MenuTarget. The two factories keep references to the objects, and
 * target() asks these for their addresses at each call. After ofSelection() the shownFolder is
 * still empty, so the caller has to set it before target() can tell whether the files lie in the
 * shown folder.
 */
#include "FileManager/Gnome/Clicked.h"

#include "FileManager/Shared/TakenText.h"

namespace {

/// "Recent" shows files under addresses of its own.
std::string address(HostFileInfo* file)
{
    const auto shown = taken(HOST(file_info_get_uri)(file));
    return shown.starts_with("recent:") ? taken(HOST(file_info_get_activation_uri)(file)) : shown;
}

std::string parentAddress(HostFileInfo* file)
{
    const ObjectPointer<GFile> place(g_file_new_for_uri(address(file).c_str()));
    const ObjectPointer<GFile> parent(g_file_get_parent(place.get()));
    return parent ? taken(g_file_get_uri(parent.get())) : "";
}

/// Nemo and Caja have addresses of their own for the desktop and for its icons that are no files.
bool isOfDesktop(const std::string& address)
{
    return address.starts_with("x-nemo-desktop:") || address.starts_with("x-caja-desktop:");
}

std::string folderAddress(HostFileInfo* folder)
{
    // Null when no desktop folder is configured. Then the file manager's own address stays.
    const auto* desktop = g_get_user_special_dir(G_USER_DIRECTORY_DESKTOP);
    return isOfDesktop(address(folder)) && desktop
        ? taken(g_filename_to_uri(desktop, nullptr, nullptr))
        : address(folder);
}

ObjectPointer<HostFileInfo> keep(gpointer file)
{
    // The list belongs to the caller, so each object needs a reference of its own to outlive it.
    return ObjectPointer<HostFileInfo>(static_cast<HostFileInfo*>(g_object_ref(file)));
}

}

Clicked Clicked::ofBackground(HostFileInfo* folder)
{
    Clicked clicked { .kind = Kind::Background, .shownFolder = folderAddress(folder) };
    clicked.files.push_back(keep(folder));
    return clicked;
}

std::optional<Clicked> Clicked::ofSelection(GList* selected)
{
    Clicked files { .kind = Kind::Files };
    Clicked places { .kind = Kind::Place };
    for (auto* item = selected; item; item = item->next) {
        auto file = keep(item->data);
        auto& clicked = isOfDesktop(address(file.get())) ? places : files;
        clicked.files.push_back(std::move(file));
    }
    if (!files.files.empty())
        return files;
    return places.files.size() == 1 ? std::optional(std::move(places)) : std::nullopt;
}

MenuTarget Clicked::target() const
{
    // There is always a first one: ofBackground() adds its folder, and ofSelection() returns
    // nothing rather than an empty list.
    auto* first = files.front().get();
    switch (kind) {
    case Kind::Background:
        return { .kind = "container", .folder = folderAddress(first), .isFolderShown = true };
    case Kind::Place:
        return { .kind = "sidebar", .folder = taken(HOST(file_info_get_activation_uri)(first)) };
    case Kind::Files: break;
    }
    // The first file alone decides the folder, even if others lie elsewhere.
    MenuTarget target { .kind = "items", .folder = parentAddress(first) };
    target.isFolderShown = target.folder == shownFolder;
    for (const auto& file : files)
        target.add(address(file.get()), HOST(file_info_is_directory)(file.get()));
    return target;
}
