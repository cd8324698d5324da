#pragma once

#include <chrono>

class QWidget;
class QWindow;

/// Clicks that were meant for what lay where a window has just opened: the second one of a double
/// click, or one for another program.
namespace StrayClicks {

/// Nobody can have read a window sooner after it has appeared.
constexpr std::chrono::milliseconds unreadTime { 500 };

/// Lets none of them press anything in the window, each time that it opens. They may go to a field.
void ignore(QWindow& window);

/// In all windows of this program: lets the later clicks of a double click reach only what the
/// first one has hit. Something else may have taken its place, such as the question behind it.
void ignoreRepeated();
/// For a button that opens a window of another program: a double click would open two of them.
void pressOnce(QWidget& button);

}
