/*
 * Finds the real place of a path, then climbs from there to the root and checks each step with
 * lstat; the first one that fails ends it.
 */
#include "Platform/Base/Files/RootOwned.h"

#include "Platform/Base/Files/PathBytes.h"

#include <QFileInfo>
#include <sys/stat.h>

namespace {

bool onlyRootChanges(const QString& path, bool isFolderAbove)
{
    struct stat status;
    if (::lstat(pathBytes(path).constData(), &status) != 0 || status.st_uid != 0)
        return false;
    // In a sticky folder such as /tmp nobody can replace what belongs to root.
    return !(status.st_mode & (S_IWGRP | S_IWOTH)) || (isFolderAbove && (status.st_mode & S_ISVTX));
}

}

bool isRootOwned(const QString& path)
{
    // Empty for a path that doesn't exist, so the answer is then false.
    const auto resolved = QFileInfo(path).canonicalFilePath();
    if (resolved.isEmpty() || !onlyRootChanges(resolved, false))
        return false;
    // For /usr/bin/env it checks /usr/bin, /usr and last the root itself.
    for (auto folder = resolved; folder != "/";) {
        folder = QFileInfo(folder).path();
        if (!onlyRootChanges(folder, true))
            return false;
    }
    return true;
}
