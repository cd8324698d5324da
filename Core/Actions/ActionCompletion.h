#pragma once

#include "Platform/Base/Queues/Outcome.h"

#include <functional>

/// Receives the one outcome of an action.
using ActionCompletion = std::function<void(const Outcome<void>&)>;
