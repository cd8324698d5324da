/*
 * Compares device and inode numbers, as names can't tell a replaced file; if either call fails,
 * the answer is no.
 */
#include "Platform/Base/Files/OpenFilePlace.h"

#include "Platform/Base/Files/PathBytes.h"

#include <QFile>
#include <sys/stat.h>

bool isStillAtItsPath(const QFile& file)
{
    struct stat open, there;
    return fstat(file.handle(), &open) == 0
        && stat(pathBytes(file.fileName()).constData(), &there) == 0 && open.st_dev == there.st_dev
        && open.st_ino == there.st_ino;
}
