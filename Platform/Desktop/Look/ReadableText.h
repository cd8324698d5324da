#pragma once

#include <Qt>

/// Makes a text view one that nobody edits, but that the arrow keys go through: so it scrolls
/// without a wheel, and a screen reader says line after line.
template <class TextView> void makeReadable(TextView& view)
{
    view.setReadOnly(true);
    view.setTextInteractionFlags(Qt::TextSelectableByMouse | Qt::TextSelectableByKeyboard);
}
