#include "Core/Actions/AllocatedSize.h"

#include "Core/UI/ProgressPanel.h"
#include "Platform/Base/Files/Files.h"

#include <cerrno>

namespace {

struct Sum {
    qint64 FileAttributes::*size;
    const ProgressPanel& panel;
    qint64 total = 0;
    QStringList unreadable = {};

    void add(const QStringList& names, const QString& folder)
    {
        for (const auto& name : names) {
            if (panel.isCancelled())
                return;
            try {
                add(folder + name);
            } catch (const FileError& error) {
                // What has gone since it was listed is nobody's loss.
                if (error.systemError != ENOENT)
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
        else
            total += item.*size;
    }
};

}

qint64 allocatedSize(const QStringList& paths, const ProgressPanel& panel, QStringList& unreadable)
{
    Sum sum { &FileAttributes::allocatedSize, panel };
    sum.add(paths, {});
    unreadable = sum.unreadable;
    return sum.total;
}

qint64 contentsSize(const QStringList& paths, const ProgressPanel& panel)
{
    Sum sum { &FileAttributes::size, panel };
    sum.add(paths, {});
    return sum.total;
}
