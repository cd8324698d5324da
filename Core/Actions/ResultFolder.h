#pragma once

#include <QStringList>

class MenuItem;

/// Shows in the file manager what an item has put into a folder, or the folder alone. The window
/// would take the keys: a user who has gone on with something else gets a notification to click.
void showInFolder(const MenuItem& item, const QStringList& made, const QString& folder);

/// For file managers that can't select it: in a folder with more items than people see at once it
/// looks as if nothing had happened.
void tellOfNewItem(const MenuItem& item, const QString& path);

/// With a notification, once it has succeeded.
bool tellsOfItsEnd(const MenuItem& item);
/// Does so. A click shows what the item has put into the folder.
void tellOfResult(const MenuItem& item, const QStringList& made, const QString& folder);
