#pragma once

#include <QTextEdit>

/// A text of several lines that shows a grey hint while it is empty. Holds plain text only.
/// Ctrl+Tab leaves it also where Tab belongs to the text.
class PlaceholderTextView : public QTextEdit {
    Q_OBJECT
public:
    explicit PlaceholderTextView(QWidget* parent = nullptr);

    QString placeholderString() const { return m_placeholderString; }
    void setPlaceholderString(const QString& text);

Q_SIGNALS:
    /// The keys go elsewhere from now on.
    void editingFinished();

protected:
    void keyPressEvent(QKeyEvent* event) override;
    void inputMethodEvent(QInputMethodEvent* event) override;
    void focusOutEvent(QFocusEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    void showPlaceholder();

    QString m_placeholderString;
};
