#pragma once

class QWidget;

/// Qt's views take what is composed on the way to Chinese or Japanese characters also when they are
/// read-only.
void refuseInputMethods(QWidget& view);

/// Shows the text cursor only to those who go through the text by keys. It stands before the first
/// character of a text that has just opened, and made "13" of a 3.
void hideUnusedCursor(QWidget& view);

/// Makes a text view one that nobody edits, but that the arrow keys go through: so it scrolls
/// without a wheel, and a screen reader says line after line.
template <class TextView> void makeReadable(TextView& view)
{
    view.setReadOnly(true);
    refuseInputMethods(view);
    hideUnusedCursor(view);
}
