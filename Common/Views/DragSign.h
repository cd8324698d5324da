#pragma once

#include <functional>
#include <QLabel>
#include <QTimer>

class QDrag;

/// A word below the picture that is dragged, for as long as it hangs where nothing takes it.
class DragSign : public QLabel {
    Q_OBJECT
public:
    /// Asks for the word at each position on the screen; empty for none.
    DragSign(const QDrag& drag, std::function<QString(const QPoint& position)> word);

private:
    void follow();

    const QDrag& m_drag;
    const std::function<QString(const QPoint& position)> m_word;
    const QPoint m_place;
    bool m_isRefused = true;
    QTimer m_timer;
};
