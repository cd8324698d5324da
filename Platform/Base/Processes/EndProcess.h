#pragma once

#include "Platform/Base/Processes/ChildOutput.h"
#include "Platform/Base/Processes/Successor.h"

#include <cstdio>
#include <cstdlib>

/// Ends the program while its queues are still at work, as those of plugins may be: static objects
/// aren't taken from under them. Running scripts go on. For the end of `main`, when the application
/// object has gone.
[[noreturn]] inline void endProcess(int status)
{
    ChildOutput::handOnAll();
    std::fflush(nullptr);
    letSuccessorStart();
    std::_Exit(status);
}
