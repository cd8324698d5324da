#pragma once

#include <functional>

/// Background work of any length. A task may block for hours: whenever all workers are busy, a
/// new one starts. Nothing waits for them when the process ends.
class GlobalQueue {
public:
    static void post(std::function<void()> task);
};
