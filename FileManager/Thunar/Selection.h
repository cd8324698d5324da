#pragma once

#include "FileManager/Thunar/Thunarx.h"

#include <string>
#include <vector>

/// What was clicked in Thunar's window: a folder's background, or files in it.
class Selection {
public:
    static Selection ofFolder(ThunarxFileInfo* folder);
    static Selection ofFiles(GList* files);

    /// The kind of menu, as the extension names it.
    const char* kind() const { return m_folder ? "container" : "items"; }
    /// The addresses as they are now: a file may have been renamed since it was selected.
    std::string folderAddress() const;
    std::vector<std::string> addresses() const;

private:
    ObjectPointer<ThunarxFileInfo> m_folder;
    std::vector<ObjectPointer<ThunarxFileInfo>> m_files;
};
