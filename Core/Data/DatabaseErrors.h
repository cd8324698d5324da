#pragma once

#include <functional>

struct sqlite3;

/// Did the disk not answer? SQLite also calls its file damaged then.
bool hasDiskFailed(sqlite3* database);

/// What SQLite throws in the work arrives as AppError of the domain "SQLite": callers know it as an
/// error of the application, in the user's language.
void translatingErrors(const std::function<void()>& work);
/// The same for work on an open database: a disk that fails isn't taken for a damaged file.
void translatingErrors(sqlite3* database, const std::function<void()>& work);
