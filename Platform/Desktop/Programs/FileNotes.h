#pragma once

#include <QString>

/// What other programs have noted about a file or folder by its path, such as the bookmarks in a
/// document or the icon of a folder, follows an item that was moved within its disk. Nobody waits
/// for that.
void moveFileNotes(const QString& source, const QString& destination);
/// The same for an item that was deleted: the next one of its name would get them.
void forgetFileNotes(const QString& path);
