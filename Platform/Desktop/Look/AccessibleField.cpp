/*
 * Describes a QLineEdit to assistive technology as text, as something to edit and, for a field
 * that counts, as a number. It keeps no copy of the field's content: what it tells is read from
 * the widget when asked. Text is told from displayText(), so a password is heard as its mask,
 * while changes work on text(). Deleting, inserting and setting a number all end in replaceText(),
 * which leaves a read-only field alone.
 */
#include "Platform/Desktop/Look/AccessibleField.h"

#include "Platform/Desktop/Look/AccessibleControls.h"

#include <QLineEdit>
#include <QLocale>

AccessibleField::AccessibleField(QLineEdit* field)
    : QAccessibleWidget(field, QAccessible::EditableText)
{
}

QLineEdit& AccessibleField::field() const { return *static_cast<QLineEdit*>(object()); }

void* AccessibleField::interface_cast(QAccessible::InterfaceType type)
{
    // The caller gets a bare void*, so each case first casts to the very base that was asked for;
    // the bases lie at different addresses within the object.
    switch (type) {
    case QAccessible::TextInterface: return static_cast<QAccessibleTextInterface*>(this);
    case QAccessible::EditableTextInterface:
        return static_cast<QAccessibleEditableTextInterface*>(this);
    case QAccessible::ValueInterface:
        // An empty field would say 0.
        return role() == QAccessible::SpinBox && !field().text().isEmpty()
            ? static_cast<QAccessibleValueInterface*>(this)
            : nullptr;
    default: return QAccessibleWidget::interface_cast(type);
    }
}

QAccessible::Role AccessibleField::role() const
{
    const auto role = field().property(accessibleRoleProperty);
    return role.isValid() ? QAccessible::Role(role.toInt()) : QAccessible::EditableText;
}

QAccessible::State AccessibleField::state() const
{
    auto state = QAccessibleWidget::state();
    state.editable = !field().isReadOnly();
    state.readOnly = field().isReadOnly();
    state.passwordEdit = field().echoMode() != QLineEdit::Normal;
    state.selectableText = true;
    state.supportsAutoCompletion = field().completer() != nullptr;
    return state;
}

QString AccessibleField::text(QAccessible::Text kind) const
{
    if (kind == QAccessible::Value)
        return field().displayText();
    const auto text = QAccessibleWidget::text(kind);
    // The placeholder stands in only when the field is empty and has no description of its own.
    return kind == QAccessible::Description && text.isEmpty() && field().text().isEmpty()
        ? field().placeholderText()
        : text;
}

int AccessibleField::characterCount() const { return int(field().displayText().size()); }

QString AccessibleField::text(int start, int end) const
{
    return field().displayText().mid(start, end - start);
}

QString AccessibleField::attributes(int, int* start, int* end) const
{
    *start = 0;
    *end = characterCount();
    return {};
}

QRect AccessibleField::characterRect(int offset) const
{
    const auto shown = field().displayText();
    const auto metrics = field().fontMetrics();
    const auto cursor = field().inputMethodQuery(Qt::ImCursorRectangle).toRect();
    // The text may be scrolled, so its left end is reckoned back from the cursor: with the cursor
    // at x 50 and 42 pixels of text before it, the text starts at 8. A character with 14 pixels
    // before it then stands at 22.
    const auto origin
        = cursor.center().x() - metrics.horizontalAdvance(shown.left(field().cursorPosition()));
    const QRect place(origin + metrics.horizontalAdvance(shown.left(offset)), cursor.top(),
        metrics.horizontalAdvance(shown.mid(offset, 1)), cursor.height());
    return place.translated(field().mapToGlobal(QPoint()));
}

int AccessibleField::offsetAtPoint(const QPoint& point) const
{
    const auto place = field().mapFromGlobal(point);
    return field().rect().contains(place) ? field().cursorPositionAt(place) : -1;
}

// A line edit scrolls to keep its cursor in view, so moving the cursor brings the place into
// sight.
void AccessibleField::scrollToSubstring(int start, int) { field().setCursorPosition(start); }
int AccessibleField::cursorPosition() const { return field().cursorPosition(); }
void AccessibleField::setCursorPosition(int position) { field().setCursorPosition(position); }

int AccessibleField::selectionCount() const { return field().hasSelectedText() ? 1 : 0; }

void AccessibleField::selection(int index, int* start, int* end) const
{
    const auto isThere = index == 0 && field().hasSelectedText();
    *start = isThere ? field().selectionStart() : 0;
    *end = isThere ? field().selectionEnd() : 0;
}

void AccessibleField::addSelection(int start, int end) { setSelection(0, start, end); }
void AccessibleField::removeSelection(int) { field().deselect(); }
void AccessibleField::setSelection(int index, int start, int end)
{
    // A field has one selection at most, so only index 0 counts. QLineEdit wants a length: 3 to 7
    // becomes 4 characters from 3.
    if (index == 0)
        field().setSelection(start, end - start);
}

void AccessibleField::deleteText(int start, int end) { replaceText(start, end, {}); }
void AccessibleField::insertText(int offset, const QString& text)
{
    replaceText(offset, offset, text);
}
void AccessibleField::replaceText(int start, int end, const QString& text)
{
    // An insertion has start equal to end and replaces nothing. setText() sends textChanged() but
    // not textEdited(), clears the undo history and moves the cursor to the end.
    if (!field().isReadOnly())
        field().setText(field().text().replace(start, end - start, text));
}

QVariant AccessibleField::currentValue() const { return QLocale().toDouble(field().text()); }
void AccessibleField::setCurrentValue(const QVariant& value)
{
    replaceText(0, characterCount(), QLocale().toString(value.toDouble()));
}
