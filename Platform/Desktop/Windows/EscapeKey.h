#pragma once

class QWidget;

/// Closes the window with Escape, unless the key was meant for something in it: a shortcut would
/// take it from an open list, too.
void closeWithEscape(QWidget& window);
