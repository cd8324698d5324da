#pragma once

#include <functional>

/// Calls on the main thread when somebody asks this process to end (SIGTERM, SIGINT, SIGHUP). Once
/// in a process, after the application object was made.
void followTerminationSignals(std::function<void()> handler);
