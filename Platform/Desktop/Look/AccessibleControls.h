#pragma once

#include <QAccessible>

class QAbstractItemView;
class QModelIndex;
class QWidget;

/// Makes good what Qt leaves out for assistive technology. It can then
/// - switch check boxes and all other buttons that stay down as a click does, where Qt only changes
///   the mark and what the click is for never happens;
/// - tell what a list of choices is for, and not only the chosen one;
/// - say a field with its whole text, and the current row of a list that Tab comes to;
/// - say that a search finds nothing, by `searchMessageProperty`;
/// - tell what our own controls are, by `accessibleRoleProperty`.
void installAccessibleControls();

/// Lets a screen reader say a row, also while the keys are elsewhere, and brings it into view then.
void sayRow(QAbstractItemView& view, const QModelIndex& row);

/// While it exists, screen readers are told of nothing. They go through all that a new form has
/// before they say the row that it belongs to.
class QuietChange {
public:
    QuietChange();
    ~QuietChange();
    QuietChange(const QuietChange&) = delete;
    QuietChange& operator=(const QuietChange&) = delete;

private:
    const QAccessible::UpdateHandler m_listener;
};

/// Lets a screen reader say the current row again, since it now has a mark or is open, for example.
void sayChangedRow(QAbstractItemView& view, const QModelIndex& row);
/// The same for a button that does something else from now on.
void sayChangedControl(QWidget& control);

/// The QAccessible::Role of a widget that paints itself. Set it before the widget's name. A text
/// that describes its window is a paragraph: a screen reader would say a label once more by itself.
inline constexpr auto accessibleRoleProperty = "accessibleRole";

/// Of a text that stands for an empty list, or of a view that begins with one. It is said when it
/// appears while somebody types, for the keys stay in the search field.
inline constexpr auto searchMessageProperty = "searchMessage";
