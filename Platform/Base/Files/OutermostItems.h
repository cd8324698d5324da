#pragma once

#include <QStringList>

/// For each path the outermost folder among all of them in which it lies, or else the path itself.
/// The results of a search may hold a folder and what lies in it; whoever moves the folder has
/// moved both. A link holds nothing.
QStringList outermostFolders(const QStringList& paths);

/// The paths without those that lie in others.
QStringList outermostItems(const QStringList& paths);
