#pragma once

#include "FileManager/Shared/MenuTarget.h"
#include "FileManager/Thunar/Thunarx.h"

#include <vector>

/// What was clicked in Thunar's window: a folder's background, files in it, or a place beside it.
class Selection {
public:
    static Selection ofFolder(ThunarxFileInfo* folder);
    static Selection ofFiles(GList* files);
    static Selection ofPlace(ThunarxFileInfo* folder);

    /// Looks whether the window that was clicked shows the folder.
    void comesFrom(GtkWidget* window);

    /// With the addresses as they are now: a file may have been renamed since it was selected.
    MenuTarget target() const;

private:
    explicit Selection(const char* kind)
        : m_kind(kind)
    {
    }

    std::string folderAddress() const;

    const char* m_kind;
    bool m_isFolderShown = false;
    ObjectPointer<ThunarxFileInfo> m_folder;
    std::vector<ObjectPointer<ThunarxFileInfo>> m_files;
};
