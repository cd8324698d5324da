/*
 * Swaps two paths in one step where the system and the file system can, and otherwise with three
 * renames through a spare name, once the wait for the new item's disk is over.
 */
#include "Platform/Base/Files/ItemExchange.h"

#include "Platform/Base/Files/DiskWait.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/PathBytes.h"

#include <cerrno>
#include <cstdio>
#include <fcntl.h>

namespace {

void rename(const QByteArray& from, const QByteArray& to)
{
    if (::rename(from.constData(), to.constData()) != 0)
        throw FileError::fromSystem(FileError::Access::Writing, errno, pathText(to));
}

}

void exchangeItems(const QString& newItem, const QString& oldItem)
{
    waitForDisk(newItem);
    const auto newPath = pathBytes(newItem);
    const auto oldPath = pathBytes(oldItem);
    if (renameat2(AT_FDCWD, newPath.constData(), AT_FDCWD, oldPath.constData(), RENAME_EXCHANGE)
        == 0)
        return;
    if (errno != EINVAL && errno != ENOSYS)
        throw FileError::fromSystem(FileError::Access::Writing, errno, oldItem);

    const auto aside = newPath + ".old";
    rename(oldPath, aside);
    try {
        rename(newPath, oldPath);
    } catch (const FileError&) {
        // Nothing lies at the old path by now, so the old item goes back there before the first
        // error is passed on.
        rename(aside, oldPath);
        throw;
    }
    rename(aside, newPath);
}
