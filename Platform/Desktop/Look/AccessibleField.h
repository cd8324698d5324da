#pragma once

#include <QAccessibleWidget>

class QLineEdit;

/// A field of one line. With Qt's own description of it screen readers leave out the last character
/// of its text, and say the placeholder when there is a text. A field that counts, a `SpinBox` by
/// `accessibleRoleProperty`, also tells its number.
class AccessibleField : public QAccessibleWidget,
                        public QAccessibleTextInterface,
                        public QAccessibleEditableTextInterface,
                        public QAccessibleValueInterface {
public:
    explicit AccessibleField(QLineEdit* field);

    void* interface_cast(QAccessible::InterfaceType type) override;
    QAccessible::Role role() const override;
    QAccessible::State state() const override;
    QString text(QAccessible::Text kind) const override;

    int characterCount() const override;
    QString text(int start, int end) const override;
    QString attributes(int offset, int* start, int* end) const override;
    QRect characterRect(int offset) const override;
    int offsetAtPoint(const QPoint& point) const override;
    void scrollToSubstring(int start, int end) override;
    int cursorPosition() const override;
    void setCursorPosition(int position) override;

    int selectionCount() const override;
    void selection(int index, int* start, int* end) const override;
    void addSelection(int start, int end) override;
    void removeSelection(int index) override;
    void setSelection(int index, int start, int end) override;

    void deleteText(int start, int end) override;
    void insertText(int offset, const QString& text) override;
    void replaceText(int start, int end, const QString& text) override;

    QVariant currentValue() const override;
    void setCurrentValue(const QVariant& value) override;
    QVariant minimumValue() const override { return {}; }
    QVariant maximumValue() const override { return {}; }
    QVariant minimumStepSize() const override { return {}; }

private:
    QLineEdit& field() const;
};
