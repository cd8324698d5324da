#include "Platform/Desktop/Programs/FileNotes.h"

#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Queues/SerialQueue.h"

#include <gio/gio.h>

namespace {

/// The program that keeps the notes may hang. Each item would wait for it.
SerialQueue& notes()
{
    static auto* queue = new SerialQueue("net.brenlow.Tevolta.fileNotes");
    return *queue;
}

}

void moveFileNotes(const QString& source, const QString& destination)
{
    notes().post([source = pathBytes(source), destination = pathBytes(destination)] {
        // So GLib's own moves do it.
        auto* files = g_vfs_get_default();
        if (const auto follow = G_VFS_GET_CLASS(files)->local_file_moved)
            follow(files, source.constData(), destination.constData());
    });
}

void forgetFileNotes(const QString& path)
{
    notes().post([path = pathBytes(path)] {
        auto* files = g_vfs_get_default();
        if (const auto forget = G_VFS_GET_CLASS(files)->local_file_removed)
            forget(files, path.constData());
    });
}
