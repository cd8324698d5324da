#include "Core/Actions/AllocatedSize.h"

#include "Core/UI/ProgressPanel.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/OutermostItems.h"

#include <algorithm>
#include <cerrno>
#include <QSet>

namespace {

struct Sum {
    qint64 (*sizeOf)(const FileAttributes& file);
    const ProgressPanel& panel;
    /// A file with several names lies on the disk once, but a copy writes it for each of them.
    bool countsEachName = true;
    qint64 total = 0;
    QStringList unreadable = {};
    /// Device and inode of the files with several names.
    QSet<std::pair<quint64, quint64>> seen = {};

    void add(const QStringList& names, const QString& folder)
    {
        for (const auto& name : names) {
            if (panel.isCancelled())
                return;
            try {
                add(folder + name);
            } catch (const FileError& error) {
                // What has gone since its folder was listed is nobody's loss.
                if (error.systemError != ENOENT || folder.isEmpty())
                    unreadable.append(folder + name);
            }
        }
    }

private:
    void add(const QString& path)
    {
        const auto item = Files::requiredAttributes(path);
        if (item.type == FileAttributes::Type::Folder)
            add(Files::list(path), path + '/');
        else if (takesSpace(item))
            total += sizeOf(item);
    }

    bool takesSpace(const FileAttributes& item)
    {
        if (countsEachName || item.names == 1)
            return true;
        const auto known = seen.size();
        seen.insert({ item.device, item.inode });
        return seen.size() > known;
    }
};

}

qint64 allocatedSize(const QStringList& paths, const ProgressPanel& panel, QStringList& unreadable)
{
    Sum sum { [](const FileAttributes& file) { return file.allocatedSize; }, panel, false };
    sum.add(outermostItems(paths), {});
    unreadable = sum.unreadable;
    return sum.total;
}

qint64 contentsSize(const QStringList& paths, const ProgressPanel& panel)
{
    Sum sum { [](const FileAttributes& file) { return file.size; }, panel };
    sum.add(paths, {});
    return sum.total;
}

qint64 leastSizeOfCopy(const QString& path, const ProgressPanel& panel)
{
    // Holes stay holes, and some disks give much room to small files.
    Sum sum { [](const FileAttributes& file) { return std::min(file.size, file.allocatedSize); },
        panel };
    sum.add({ path }, {});
    return sum.total;
}
