#pragma once

#include "Platform/Base/Queues/Outcome.h"

#include <functional>

/// Receives the one outcome of an action.
using ActionCompletion = std::function<void(const Outcome<void>&)>;

/// Does the work on a background queue and reports its outcome on the main thread.
void runInBackground(std::function<void()> work, ActionCompletion completion);
