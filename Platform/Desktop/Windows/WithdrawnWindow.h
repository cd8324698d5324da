#pragma once

class QWidget;

/// Takes a window of ours off the screen and out of the taskbar, and lets the program go on as if
/// it were open.
void withdraw(const QWidget& window);
