#pragma once

#include "Platform/Desktop/Windows/XDisplay.h"

#include <chrono>
#include <optional>

/// The program of a window, as far as it gets round to what happens there.
namespace WindowReader {

/// Waits until it has read all that was typed and sent so far; false when it hasn't in time,
/// nothing when it can't be asked. Takes all events of the connection.
std::optional<bool> hasReadAll(
    const XDisplay& display, xcb_window_t window, std::chrono::milliseconds longestWait);

}
