#pragma once

#include <chrono>
#include <functional>
#include <QString>

/// Types into the window in use, also characters that the keyboard lacks.
class TextTyping {
public:
    /// Asks before each character whether to go on. False when the server takes no input. From any
    /// thread.
    static bool type(const QString& text, const std::function<bool()>& goesOn);

    /// How long a busy window may take to read what was typed, before its keys change their
    /// meaning.
    inline static std::chrono::milliseconds longestReading = std::chrono::milliseconds(300);
};
