#pragma once

#include <QString>
#include <QStringList>

/// The user's folders for things of one kind, wherever the desktop has put them.
enum class StandardFolder {
    Home,
    Desktop,
    Documents,
    Downloads,
    Pictures,
    Music,
    Videos,
    Templates,
    Public,
    Caches,
    Trash
};

/// The folder's path; the home folder stands for one that the user has switched off.
QString standardFolder(StandardFolder folder);

/// Where people keep things: the synced folder, the standard ones, those for their disks, and the
/// home folder.
QStringList placesOfUser();

/// The home folder that the system keeps for this user; empty when it knows none.
QString homeFolder(uint user);

/// The folders with shared data, the user's own one first.
QStringList dataFolders();

/// "~/Downloads" and "~anna/Downloads" as full paths.
QString expandingTilde(const QString& path);
/// The path with "~" for the home folder when it lies there.
QString abbreviatingWithTilde(const QString& path);
