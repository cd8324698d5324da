#include "Features/MenuEditor/Views/Onboarding/OnboardingMask.h"

#include "Features/MenuEditor/Views/Onboarding/OnboardingBubble.h"
#include "Platform/Desktop/Look/SystemColor.h"

#include <QKeyEvent>
#include <QPainter>
#include <QPainterPath>
#include <QPushButton>
#include <QScrollArea>

OnboardingMask::OnboardingMask(QWidget* editor)
    : QWidget(editor)
{
    setAttribute(Qt::WA_NoMousePropagation);
    editor->installEventFilter(this);
    setGeometry(editor->rect());
    raise();
    show();
}

void OnboardingMask::showStep(QWidget* pane, OnboardingBubble* bubble)
{
    if (m_pane)
        m_pane->removeEventFilter(this);
    m_pane = pane;
    m_pane->installEventFilter(this);
    m_bubble = bubble;
    follow();
    m_bubble->show();
    m_bubble->buttons().last()->setFocus();
    // On a small screen the editor is scrolled.
    for (auto* around = parentWidget(); around; around = around->parentWidget()) {
        if (auto* area = qobject_cast<QScrollArea*>(around))
            area->ensureWidgetVisible(m_bubble);
    }
}

void OnboardingMask::closeBubble()
{
    if (!m_bubble)
        return;
    // One of its buttons may be at work.
    m_bubble->deleteLater();
    m_bubble->hide();
    m_bubble = nullptr;
    setFocus();
}

bool OnboardingMask::eventFilter(QObject* watched, QEvent* event)
{
    if (event->type() == QEvent::Resize || event->type() == QEvent::Move) {
        setGeometry(parentWidget()->rect());
        follow();
    }
    return QWidget::eventFilter(watched, event);
}

void OnboardingMask::follow()
{
    if (m_pane && m_bubble)
        m_bubble->pointAt(litRect().center());
    update();
}

QRect OnboardingMask::litRect() const
{
    return m_pane ? QRect(m_pane->mapTo(parentWidget(), QPoint()), m_pane->size()) : QRect();
}

void OnboardingMask::paintEvent(QPaintEvent*)
{
    QPainterPath dimmed;
    dimmed.addRect(rect());
    QPainterPath hole;
    if (m_pane)
        hole.addRoundedRect(litRect().adjusted(-2, -2, 2, 2), 4, 4);

    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.fillPath(dimmed.subtracted(hole), QColor(0, 0, 0, 102));
    painter.strokePath(hole, QPen(SystemColor(SystemColor::Accent).withAlpha(0.6).color(), 2));
}

void OnboardingMask::keyPressEvent(QKeyEvent* event)
{
    if (!m_bubble)
        return;
    auto* button = qobject_cast<QPushButton*>(focusWidget());
    if (event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter)
        (button ? button : m_bubble->buttons().last())->click();
    else if (event->key() == Qt::Key_Escape)
        m_bubble->buttons().first()->click();
}

bool OnboardingMask::focusNextPrevChild(bool next)
{
    if (!m_bubble)
        return true;
    const auto buttons = m_bubble->buttons();
    const auto current = buttons.indexOf(qobject_cast<QPushButton*>(focusWidget()));
    const auto following
        = next ? current + 1 : std::max<qsizetype>(current, 0) - 1 + buttons.size();
    buttons[following % buttons.size()]->setFocus(
        next ? Qt::TabFocusReason : Qt::BacktabFocusReason);
    return true;
}
