#include "Core/Actions/AllocatedSize.h"

#include "Core/UI/RemoteProgressPanels.h"
#include "Platform/Base/FileManager.h"

#include <filesystem>

namespace {

// The question goes to the main thread: once for each file would slow the walk.
constexpr int entriesPerQuestion = 512;

}

qint64 allocatedSize(const QString& path, const QString& progressId)
{
    const auto item = FileManager::attributes(path);
    if (!item)
        return 0;
    if (item->type != FileAttributes::Type::Folder)
        return item->allocatedSize;

    using namespace std::filesystem;
    qint64 total = 0;
    int count = 0;
    std::error_code error;
    for (recursive_directory_iterator
             entry(path.toStdString(), directory_options::skip_permission_denied, error),
         end;
         !error && entry != end; entry.increment(error)) {
        if (++count % entriesPerQuestion == 0
            && RemoteProgressPanels::shared().isRemoteProgressCancelled(progressId))
            break;
        const auto attributes
            = FileManager::attributes(QString::fromStdString(entry->path().string()));
        if (attributes && attributes->type != FileAttributes::Type::Folder)
            total += attributes->allocatedSize;
    }
    return total;
}
