#pragma once

#include <cstdio>
#include <cstdlib>

/// Ends the program while its queues are still at work, as those of plugins may be: static objects
/// aren't taken from under them. For the end of `main`, when the application object has gone.
[[noreturn]] inline void endProcess(int status)
{
    std::fflush(nullptr);
    std::_Exit(status);
}
