/*
 * Adds the owner's rights to a folder and then, walking down, to each folder met below it.
 */
#include "Platform/Base/Files/WritableFolders.h"

namespace fs = std::filesystem;

void makeFoldersWritable(const fs::path& folder)
{
    std::error_code ignored;
    const auto open = [&](const fs::path& path) {
        const bool isFolder = fs::is_directory(fs::symlink_status(path, ignored));
        if (isFolder)
            fs::permissions(path, fs::perms::owner_all, fs::perm_options::add, ignored);
        return isFolder;
    };
    if (!open(folder))
        return;
    // The walk enters a folder after it has named it.
    std::error_code error;
    // The walk has an error of its own, so that a refused change of rights in the lambda doesn't
    // end it.
    for (fs::recursive_directory_iterator item(folder, error), end; !error && item != end;
         item.increment(error))
        open(item->path());
}
