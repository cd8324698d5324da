#pragma once

#include <functional>

/// What SQLite throws in the work arrives as AppError of the domain "SQLite": callers know it as an
/// error of the application, in the user's language.
void translatingErrors(const std::function<void()>& work);
