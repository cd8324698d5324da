#pragma once

#include "Platform/Base/Files/RegularFile.h"

#include <exception>
#include <QHash>

/// Does the file manager hide the item? Its name then stands in the file `.hidden` of its folder.
bool isHiddenItem(const QString& path);

/// The names that the folder's file `.hidden` lists; none when it can't be read.
QList<QByteArray> hiddenItems(const QString& folder);

/// Throws when the list can't be written, the name can't stand in it or the item has gone. As root
/// refuse a link in the place of the list: whoever can write there could lead reading and writing
/// anywhere.
void setHiddenItem(const QString& path, bool hidden, LastLink lastLink = LastLink::Follow);

/// Hides the items that are seen, and shows the others again. The list of each folder is written
/// once, since that takes a moment. Answers why some stay as they are.
QHash<QString, std::exception_ptr> toggleHiddenItems(const QStringList& paths);
