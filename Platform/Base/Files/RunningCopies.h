#pragma once

#include <functional>

/// Counts the copies that this process makes, so that its end leaves none half-done.
class RunningCopies {
public:
    static bool exist();
    /// None begins any more, and the running ones remove what they have made so far.
    static void stop();
    static bool areStopped();
    /// Calls back when none runs, at once or on the thread of the last one.
    static void whenDone(std::function<void()> completion);

    /// One of them, as long as it lives.
    class Entry {
    public:
        Entry();
        ~Entry();
        Entry(const Entry&) = delete;
        Entry& operator=(const Entry&) = delete;
    };
};
