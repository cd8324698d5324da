#pragma once

#include <QStringList>

class ProgressPanel;

/// The disk space of these items with all they hold. Once the panel is cancelled it answers what it
/// has so far. What can't be read doesn't count, and is added to this list.
qint64 allocatedSize(const QStringList& paths, const ProgressPanel& panel, QStringList& unreadable);
/// The same for the bytes that their files hold, which a copy has to write.
qint64 contentsSize(const QStringList& paths, const ProgressPanel& panel);
/// The same for what a copy of the item takes at least.
qint64 leastSizeOfCopy(const QString& path, const ProgressPanel& panel);
