/*
 * Paints an icon centred in a square of fixed size. A new icon needs only a repaint, as the size
 * doesn't depend on it.
 */
#include "Platform/Desktop/Look/IconView.h"

#include <QPainter>

IconView::IconView(const QIcon& icon, int size, QWidget* parent)
    : QWidget(parent)
    , m_icon(icon)
{
    setFixedSize(size, size);
}

void IconView::setIcon(const QIcon& icon)
{
    m_icon = icon;
    update();
}

void IconView::paintEvent(QPaintEvent*)
{
    QPainter painter(this);
    m_icon.paint(&painter, rect(), Qt::AlignCenter, isEnabled() ? QIcon::Normal : QIcon::Disabled);
}
