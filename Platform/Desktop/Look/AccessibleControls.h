#pragma once

#include <QAccessible>

/// Makes good what Qt leaves out when it describes controls to assistive technology. This can then
/// - switch check boxes and all other buttons that stay down as a click does, where Qt only changes
///   the mark and what the click is for never happens;
/// - tell what a list of choices is for, and not only the chosen one;
/// - read a field with its whole text;
/// - tell what our own controls are, by `accessibleRoleProperty`.
void installAccessibleControls();

/// The QAccessible::Role of a widget that paints itself. Set it before the widget's name. A text
/// that describes its window is a paragraph: a screen reader would say a label once more by itself.
inline constexpr auto accessibleRoleProperty = "accessibleRole";
