#pragma once

#include <QStringList>

// A look at a folder on a network may never end. Both wait for it only a moment: for the main
// thread, which must not wait longer.

/// Those of the folders that are there and have answered. The toolkit can't open ones with names
/// that aren't UTF-8, so these count as missing.
QStringList foldersInReach(const QStringList& paths);

/// Those that aren't there for certain. A slow disk, or one that has failed, may still have others.
QStringList missingFolders(const QStringList& paths);
