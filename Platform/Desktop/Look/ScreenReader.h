#pragma once

#include <QAccessible>

class QAbstractItemView;
class QModelIndex;
class QWidget;

/// Lets screen readers say what Qt doesn't tell them of by itself: fields and the current row of a
/// list that Tab comes to, windows that open without the keys, and a search that finds nothing, by
/// `searchMessageProperty`.
void assistScreenReaders();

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
/// News that the row doesn't show come first.
void sayChangedRow(QAbstractItemView& view, const QModelIndex& row, const QString& news = {});
/// The same for a button that does something else from now on.
void sayChangedControl(QWidget& control);

/// Of a text that stands for an empty list, or of a view that begins with one. It is said when it
/// appears while somebody types, for the keys stay in the search field.
inline constexpr auto searchMessageProperty = "searchMessage";
