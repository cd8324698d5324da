#pragma once

#include <functional>

/// Runs the task when the display has gone that this process was started for. The session's bus,
/// and all that it has started, may go on into the next session. For the main thread.
void whenDisplayEnds(const std::function<void()>& task);
