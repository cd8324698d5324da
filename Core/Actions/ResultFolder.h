#pragma once

#include <QStringList>

class MenuItem;
struct UserNotification;

/// Shows in the file manager what an item has put into a folder, or the folder alone. The window
/// would take the keys: a user who has gone on with something else gets a notification to click.
void showInFolder(const MenuItem& item, const QStringList& made, const QString& folder);

/// A click on it shows the folder of which it speaks. Main thread only.
void postWithFolder(const UserNotification& notification, const QString& folder);
