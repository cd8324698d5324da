#pragma once

#include <QString>

/// Writes signal, release and addresses into the file when the process crashes; then the system
/// does what it always does. Sanitizer builds keep their own handlers.
void installCrashHandler(const QString& file, const QString& release);
