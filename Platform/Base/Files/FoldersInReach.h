#pragma once

#include <QStringList>

/// Those of the folders that are there. A look at one on a network may never end, so what hasn't
/// answered after a moment counts as missing. For the main thread, which must not wait longer.
QStringList foldersInReach(const QStringList& paths);
