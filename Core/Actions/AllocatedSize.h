#pragma once

#include <QStringList>

/// The disk space of these items with all they hold. Asks now and then whether the progress panel
/// was cancelled, and then answers what it has so far. Entries that can't be read don't count.
qint64 allocatedSize(const QStringList& paths, const QString& progressId);
