#pragma once

#include <QWidget>

class QPushButton;

/// Explains one pane in a tour, with an arrow towards it and the buttons that lead on.
class OnboardingBubble : public QWidget {
    Q_OBJECT
public:
    struct Text {
        QString title;
        QString body;
        /// Such as "1 / 3".
        QString counter;
        QString nextTitle;
        bool canSkip = true;
    };

    /// `side` is where it stands, seen from the place that the arrow points to.
    OnboardingBubble(const Text& text, Qt::Edge side, QWidget* parent);

    /// Stands beside this point of the parent, as far as the parent leaves room.
    void pointAt(const QPoint& place);

    /// In their order for the Tab key.
    QList<QPushButton*> buttons() const;

Q_SIGNALS:
    void nextTapped();
    void skipTapped();

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    QRect box() const;

    const Qt::Edge m_side;
    QPoint m_tip;
    QPushButton* m_next;
    QPushButton* m_skip;
};
