#pragma once

#include "Platform/Base/Log.h"

/// Writes a message to standard error, which the starter sends to the log file, and to the
/// system's log. The file keeps its newest lines when it becomes too long.
void writeServiceLog(const Log::Message& message);
