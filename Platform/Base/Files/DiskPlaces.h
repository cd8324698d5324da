#pragma once

#include "Platform/Base/Queues/Disposable.h"

#include <QString>

/// The folders at which disks and shares are mounted. When one isn't connected, its empty folder
/// may stay. What is put there lies on another disk and is hidden as soon as the right one is back,
/// and some shares can't be mounted over it at all.
namespace DiskPlaces {

/// Remembers where something is mounted, now and from now on. On the main thread.
Disposable follow();

/// Does this folder wait for its disk? The look at one on a network may take long.
bool isDiskMissing(const QString& folder);

/// Did it lie on a disk that isn't connected?
bool isOnMissingDisk(const QString& path);

}
