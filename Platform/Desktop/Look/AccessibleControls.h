#pragma once

/// Makes good what Qt leaves out for assistive technology. It can then
/// - switch check boxes and all other buttons that stay down as a click does, where Qt only changes
///   the mark and what the click is for never happens;
/// - tell what a list of choices is for, and not only the chosen one;
/// - say fields that are empty;
/// - tell what our own controls are, by `accessibleRoleProperty`.
void installAccessibleControls();

/// The QAccessible::Role of a widget that paints itself. Set it before the widget's name.
inline constexpr auto accessibleRoleProperty = "accessibleRole";
