#pragma once

#include <QPointer>
#include <QWidget>

class OnboardingBubble;

/// Dims an editor but for one pane, and keeps the pointer and the keys away from all of it.
class OnboardingMask : public QWidget {
    Q_OBJECT
public:
    explicit OnboardingMask(QWidget* editor);

    /// Lights the pane, and shows the bubble at its middle.
    void showStep(QWidget* pane, OnboardingBubble* bubble);
    /// The pane stays lit.
    void closeBubble();

    bool eventFilter(QObject* watched, QEvent* event) override;

protected:
    void paintEvent(QPaintEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    bool focusNextPrevChild(bool next) override;

private:
    QRect litRect() const;
    void follow();

    QPointer<QWidget> m_pane;
    QPointer<OnboardingBubble> m_bubble;
};
