#pragma once

#include <QString>
#include <SQLiteCpp/Database.h>

/// Copies a whole database into one new file, also while others write to it. The copy is safe on
/// the disk afterwards. Throws what SQLite throws and leaves nothing of a failed copy.
void copyDatabase(SQLite::Database& source, const QString& destination);
void copyDatabase(const QString& source, const QString& destination);

/// For changing a copy that is made anew when something interrupts the work: nothing waits for the
/// disk.
SQLite::Database openCopy(const QString& path);
