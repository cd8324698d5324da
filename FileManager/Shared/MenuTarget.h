#pragma once

#include <string>

/// What was clicked in a file manager, in the form in which it crosses the bus.
struct MenuTarget {
    /// The kind of menu, as the extension names it: "items", "container" or "sidebar".
    const char* kind;
    /// Address of the folder in which something is to happen.
    std::string folder;
    /// Does the window that was clicked show it?
    bool isFolderShown = false;
    /// Addresses of the selected files, one a line, those of folders with a slash at the end. What
    /// lies in the folder is there with its name alone: the bus takes its time for large messages.
    std::string files = {};

    void add(const std::string& address, bool isFolder);
};
