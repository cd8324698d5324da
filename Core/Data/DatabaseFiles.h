#pragma once

#include <QStringList>

/// A database file and those that SQLite keeps beside it. They belong together: the log may hold
/// pages that are nowhere else.
namespace DatabaseFiles {

/// The endings of the others.
inline const QStringList companions { "-wal", "-shm", "-journal" };

void remove(const QString& file);
/// Moves a new file into the place of the old ones. When that fails, they come back.
void replace(const QString& file, const QString& newFile);
/// Ends a replacement that was cut short: before the new file was there, the old ones come back.
void settleReplacement(const QString& file);

}
