#include "Core/Actions/KnownItems.h"

#include <cerrno>

KnownItems::KnownItems(const QStringList& paths)
{
    for (const auto& path : paths)
        m_items.insert(path, Files::attributes(path));
}

void KnownItems::requireSame() const
{
    for (auto known = m_items.begin(); known != m_items.end(); ++known)
        requireSame(known.key());
}

void KnownItems::requireSame(const QString& path) const
{
    const auto known = m_items.value(path);
    const auto item = Files::attributes(path);
    // What has gone does no harm. In a folder that was just closed may lie anything by now.
    if (!item && (!known || errno != EACCES))
        return;
    // The next new item may get the inode of a deleted one.
    const bool isSame = item && known && item->device == known->device
        && item->inode == known->inode && item->created == known->created
        && item->type == known->type;
    if (!isSame)
        throw FileError::fromSystem(FileError::Access::Writing, ESTALE, path);
}
