#pragma once

#include "FileManager/Thunar/Thunarx.h"

#include <string>
#include <vector>

/// What was clicked in Thunar's window: a folder's background, files in it, or a place beside it.
class Selection {
public:
    static Selection ofFolder(ThunarxFileInfo* folder);
    static Selection ofFiles(GList* files);
    static Selection ofPlace(ThunarxFileInfo* folder);

    /// Looks whether the window that was clicked shows the folder.
    void comesFrom(GtkWidget* window);

    /// The kind of menu, as the extension names it.
    const char* kind() const { return m_kind; }
    /// The addresses as they are now: a file may have been renamed since it was selected. Those of
    /// selected files stand one a line, those of folders with a slash at the end. What lies in the
    /// folder is there with its name alone: the bus takes its time for large messages.
    std::string folderAddress() const;
    bool isFolderShown() const { return m_isFolderShown; }
    std::string addresses() const;

private:
    explicit Selection(const char* kind)
        : m_kind(kind)
    {
    }

    const char* m_kind;
    bool m_isFolderShown = false;
    ObjectPointer<ThunarxFileInfo> m_folder;
    std::vector<ObjectPointer<ThunarxFileInfo>> m_files;
};
