#pragma once

#include <functional>

/// Runs a queued task. A failure that leaves it is logged, and its queue goes on.
void runTask(const std::function<void()>& task);
