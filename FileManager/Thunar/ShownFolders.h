#pragma once

#include <gtk/gtk.h>
#include <string>
#include <vector>

/// The folders in Thunar's windows and their tabs, by address.
namespace ShownFolders {

/// Those in the windows that were used last come first.
std::vector<std::string> all();
/// Selects new files where their common folder is in sight, as soon as Thunar knows of them.
/// Very many stay as they are. Answers the window, if there is one.
GtkWindow* select(const std::vector<std::string>& files);
/// Does the window show what a search has found, instead of its folder?
bool isSearching(GtkWidget* window);

}
