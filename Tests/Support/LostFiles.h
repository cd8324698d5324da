#pragma once

#include "Platform/Base/Files/FileDescriptor.h"
#include "Platform/Base/Files/Files.h"

#include <fcntl.h>
#include <QDir>
#include <unistd.h>

/// What this process has open of these files can't be used any more, as on a server after its
/// connection was lost. The files themselves can.
inline void loseOpenFiles(const QStringList& paths)
{
    const FileDescriptor useless(open("/", O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    for (const auto& number : QDir("/proc/self/fd").entryList(QDir::Files | QDir::System)) {
        if (paths.contains(Files::linkDestination("/proc/self/fd/" + number)))
            dup3(useless.number(), number.toInt(), O_CLOEXEC);
    }
}
