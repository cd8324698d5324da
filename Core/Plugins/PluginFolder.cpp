#include "Core/Plugins/PluginFolder.h"

#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Log.h"

#include <filesystem>
#include <QFile>

namespace fs = std::filesystem;

void PluginFolder::makeWritable(const QString& folder)
{
    const fs::path top = QFile::encodeName(folder).toStdString();
    std::error_code ignored;
    const auto open = [&](const fs::path& path) {
        const bool isFolder = fs::is_directory(fs::symlink_status(path, ignored));
        if (isFolder)
            fs::permissions(path, fs::perms::owner_all, fs::perm_options::add, ignored);
        return isFolder;
    };
    if (!open(top))
        return;
    // The walk enters a folder after it has named it.
    std::error_code error;
    for (fs::recursive_directory_iterator item(top, error), end; !error && item != end;
         item.increment(error))
        open(item->path());
}

void PluginFolder::remove(const QString& folder)
{
    makeWritable(folder);
    Files::remove(folder);
}

void PluginFolder::discard(const QString& folder)
{
    try {
        if (Files::isTaken(folder))
            remove(folder);
    } catch (const AppError& error) {
        Log::warning("[PluginManager] ", error);
    }
}
