#pragma once

#include <exception>
#include <QHash>
#include <QStringList>

/// Does the file manager hide the item? Its name then stands in the file `.hidden` of its folder.
bool isHiddenItem(const QString& path);

/// The names that the folder's file `.hidden` lists; none when it can't be read.
QList<QByteArray> hiddenItems(const QString& folder);

/// For root: refuses a link in the place of the list, since whoever can write there could lead
/// reading and writing anywhere. Throws also when the list can't be written, the name can't stand
/// in it or the item has gone.
void setHiddenItem(const QString& path, bool hidden);

/// Throws when the name alone hides the item, as a dot at its beginning does: only another name
/// shows it.
void refuseHidingName(const QString& path);

/// Takes the name of a new item out of the list, where one that has gone may have left it. To be
/// called before it is made, since file managers look at once and keep what they have read.
void leaveHiddenList(const QString& path);

/// Does the file manager hide one of them because of such a list?
bool isAnyHidden(const QStringList& paths);

/// Hides the items or shows them again. The list of each folder is written once, since that takes a
/// moment. Answers why some stay as they are.
QHash<QString, std::exception_ptr> setHiddenItems(const QStringList& paths, bool hidden);
