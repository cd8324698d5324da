#pragma once

#include <chrono>
#include <functional>

/// The program that has copied what is on the clipboard, and is asked for it at each paste.
namespace ClipboardOwner {

/// Waits until it answers; false when it doesn't in time, or when the wait is given up. The
/// clipboard itself is read on the main thread, which would halt for seconds: so ask this before,
/// and on another thread when the wait may be long.
bool isAnswering(
    std::chrono::milliseconds longestWait = std::chrono::seconds(5),
    const std::function<bool()>& isGivenUp = [] { return false; });

}
