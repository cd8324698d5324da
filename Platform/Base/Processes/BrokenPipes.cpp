#include "Platform/Base/Processes/BrokenPipes.h"

#include <csignal>

void surviveBrokenPipes()
{
    // Children start without handlers, but would inherit that the signal is ignored.
    struct sigaction action { };
    action.sa_handler = [](int) {};
    action.sa_flags = SA_RESTART;
    sigaction(SIGPIPE, &action, nullptr);
}
