#include "Common/Views/TintedBackgroundView.h"

#include <QPainter>

TintedBackgroundView::TintedBackgroundView(QWidget* parent)
    : QWidget(parent)
{
}

void TintedBackgroundView::setTintColor(SystemColor color)
{
    m_tintColor = color;
    update();
}

void TintedBackgroundView::setTintAlpha(double alpha)
{
    m_tintAlpha = alpha;
    update();
}

void TintedBackgroundView::setCornerRadius(double radius)
{
    m_cornerRadius = radius;
    update();
}

void TintedBackgroundView::paintEvent(QPaintEvent*)
{
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Qt::NoPen);
    painter.setBrush(m_tintColor.withAlpha(m_tintAlpha).color());
    painter.drawRoundedRect(rect(), m_cornerRadius, m_cornerRadius);
}
