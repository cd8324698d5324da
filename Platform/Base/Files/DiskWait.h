#pragma once

#include <QByteArray>
#include <QString>

/// Waits until the disk has this item: a file, or a folder with all it holds. After a power failure
/// what was written last may be empty, so what it replaces must stay until then. Throws a FileError
/// when something got lost. Programs that mount folders, such as encrypted ones, hear of it only
/// for a file: there those of a folder have to be waited for one by one, as moves do.
void waitForDisk(const QString& path);
/// The same for an item in an open folder. The path is for the message.
void waitForDisk(int folder, const QByteArray& name, const QString& path);
/// Sees to the same in the background, for a window that shows the item already.
void hurryToDisk(const QString& path);

/// Is this answer of a disk that was waited for bad news?
bool isLoss(int result);
