#include "Core/Actions/AllocatedSize.h"

#include "Core/UI/ProgressPanel.h"
#include "Platform/Base/Files/Files.h"

namespace {

QStringList contents(const QString& folder)
{
    try {
        return Files::list(folder);
    } catch (const FileError&) {
        // Closed to us, or gone since it was listed: the others still count.
        return {};
    }
}

qint64 sizeOf(const QStringList& names, const QString& folder, qint64 FileAttributes::*size,
    const ProgressPanel& panel)
{
    qint64 total = 0;
    for (const auto& name : names) {
        if (panel.isCancelled())
            break;
        const auto path = folder + name;
        const auto item = Files::attributes(path);
        if (item && item->type == FileAttributes::Type::Folder)
            total += sizeOf(contents(path), path + '/', size, panel);
        else if (item)
            total += (*item).*size;
    }
    return total;
}

}

qint64 allocatedSize(const QStringList& paths, const ProgressPanel& panel)
{
    return sizeOf(paths, {}, &FileAttributes::allocatedSize, panel);
}

qint64 contentsSize(const QStringList& paths, const ProgressPanel& panel)
{
    return sizeOf(paths, {}, &FileAttributes::size, panel);
}
