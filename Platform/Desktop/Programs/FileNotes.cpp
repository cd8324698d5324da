#include "Platform/Desktop/Programs/FileNotes.h"

#include "Platform/Base/Files/PathBytes.h"

#include <gio/gio.h>

void moveFileNotes(const QString& source, const QString& destination)
{
    // So GLib's own moves do it.
    auto* files = g_vfs_get_default();
    if (const auto follow = G_VFS_GET_CLASS(files)->local_file_moved)
        follow(files, pathBytes(source).constData(), pathBytes(destination).constData());
}

void forgetFileNotes(const QString& path)
{
    auto* files = g_vfs_get_default();
    if (const auto forget = G_VFS_GET_CLASS(files)->local_file_removed)
        forget(files, pathBytes(path).constData());
}
