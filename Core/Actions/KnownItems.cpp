#include "Core/Actions/KnownItems.h"

#include <cerrno>

KnownItems::KnownItems(const QStringList& paths)
{
    for (const auto& path : paths)
        m_items.insert(path, Files::attributes(path));
}

void KnownItems::requireSame() const
{
    for (auto known = m_items.begin(); known != m_items.end(); ++known) {
        const auto item = Files::attributes(known.key());
        const bool isSame = !item
            || (*known && item->device == (*known)->device && item->inode == (*known)->inode
                && item->type == (*known)->type);
        if (!isSame)
            throw FileError::fromSystem(FileError::Access::Writing, ESTALE, known.key());
    }
}
