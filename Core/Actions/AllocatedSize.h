#pragma once

#include <QStringList>

class ProgressPanel;

/// The disk space of these items with all they hold. Entries that can't be read don't count. Once
/// the panel is cancelled it answers what it has so far.
qint64 allocatedSize(const QStringList& paths, const ProgressPanel& panel);
/// The same for the bytes that their files hold, which a copy has to write.
qint64 contentsSize(const QStringList& paths, const ProgressPanel& panel);
