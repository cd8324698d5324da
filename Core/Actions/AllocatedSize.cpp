#include "Core/Actions/AllocatedSize.h"

#include "Core/UI/RemoteProgressPanels.h"
#include "Platform/Base/Files/Files.h"

namespace {

// The question goes to the main thread: once for each file would slow the walk.
constexpr int entriesPerQuestion = 512;

class SizeWalk {
public:
    explicit SizeWalk(const QString& progressId)
        : m_progressId(progressId)
    {
    }

    qint64 sizeOf(const QStringList& names, const QString& folder = {})
    {
        qint64 total = 0;
        for (const auto& name : names) {
            if (isCancelled())
                break;
            const auto path = folder + name;
            const auto item = Files::attributes(path);
            if (item && item->type == FileAttributes::Type::Folder)
                total += sizeOf(contents(path), path + '/');
            else if (item)
                total += item->allocatedSize;
        }
        return total;
    }

private:
    static QStringList contents(const QString& folder)
    {
        try {
            return Files::list(folder);
        } catch (const FileError&) {
            // Closed to us, or gone since it was listed: the others still count.
            return {};
        }
    }

    bool isCancelled()
    {
        if (!m_isCancelled && ++m_count % entriesPerQuestion == 0)
            m_isCancelled = RemoteProgressPanels::shared().isRemoteProgressCancelled(m_progressId);
        return m_isCancelled;
    }

    const QString m_progressId;
    int m_count = 0;
    bool m_isCancelled = false;
};

}

qint64 allocatedSize(const QStringList& paths, const QString& progressId)
{
    return SizeWalk(progressId).sizeOf(paths);
}
