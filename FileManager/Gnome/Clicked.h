#pragma once

#include "FileManager/Gnome/Host.h"
#include "FileManager/Shared/MenuTarget.h"

#include <optional>
#include <vector>

/// What was clicked: selected files, the background of a folder, or a place beside the files.
struct Clicked {
    enum class Kind { Files, Background, Place };

    static Clicked ofBackground(HostFileInfo* folder);
    /// On the desktop, Nemo and Caja show the home folder, disks and the like as icons. Among files
    /// they are left out, and several alone give nothing.
    static std::optional<Clicked> ofSelection(GList* selected);

    /// With the addresses as they are now: a file may have been renamed since it was selected.
    MenuTarget target() const;

    Kind kind;
    /// The files, or the one folder.
    std::vector<ObjectPointer<HostFileInfo>> files;
    /// Address of the folder that the window shows.
    std::string shownFolder;
};
