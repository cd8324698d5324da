#pragma once

#include "Platform/Base/AppError.h"

/// Runs AppleScript with the `osascript` that is installed, and answers its result as text. What
/// fails is an AppError with the script's own message.
class AppleScript {
public:
    static QString run(const QString& source);
    /// Of a compiled script or a text file.
    static QString runFile(const QString& path);
};
