#pragma once

#include "Common/Views/KeyboardShortcut.h"

#include <functional>
#include <QWidget>

class QKeyEvent;
class QToolButton;

/// Shows a shortcut and records another. A click, Space or Return begins, the pressed keys end it;
/// Escape keeps the old one, Delete leaves none.
class ShortcutRecorderField : public QWidget {
    Q_OBJECT
public:
    explicit ShortcutRecorderField(QWidget* parent = nullptr);

    std::optional<KeyboardShortcut> shortcut() const { return m_shortcut; }
    void setShortcut(const std::optional<KeyboardShortcut>& shortcut);
    /// From its stored text. One that can't be read counts as none.
    void setShortcutString(const std::optional<QString>& text);
    bool isRecording() const { return m_state == State::Recording; }

    /// Called when the user has recorded or removed one, before the recording ends.
    std::function<void(const std::optional<KeyboardShortcut>& shortcut)> onShortcutChanged;

    QSize sizeHint() const override;

protected:
    bool event(QEvent* event) override;
    void paintEvent(QPaintEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void focusOutEvent(QFocusEvent* event) override;

private:
    enum class State {
        Idle,
        Recording,
        /// The recorded key repeats itself until it is let go, and must not reach the menus.
        KeyHeld,
    };

    void startRecording();
    void handleKeyPress(const QKeyEvent& event);
    void record(const QKeyEvent& event);
    void change(const std::optional<KeyboardShortcut>& shortcut);
    void setState(State state);
    void returnFocus();
    void updateDisplay();
    QString shownText() const;

    std::optional<KeyboardShortcut> m_shortcut;
    QToolButton* m_clearButton;
    State m_state = State::Idle;
    bool m_wasStartedByMouse = false;
};
