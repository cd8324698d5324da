#pragma once

#include <QString>

/// The disk space of an item with all it holds. Asks now and then whether the progress panel was
/// cancelled, and then answers what it has so far. Entries that can't be read don't count.
qint64 allocatedSize(const QString& path, const QString& progressId);
