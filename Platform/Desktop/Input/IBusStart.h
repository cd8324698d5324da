#pragma once

#include <chrono>

/// Waits for IBus when the user types with it. Qt looks for it only once, when the application
/// begins; without it, nobody could type Chinese until the next start. At login both may begin at
/// the same time. Nothing of Qt's is needed yet.
void awaitIBus(std::chrono::milliseconds longestWait);
