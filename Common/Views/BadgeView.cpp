/*
 * Draws one line of text in a small font on the tinted ground of its base class. The size it asks
 * for fits the whole text, yet a layout may squeeze it to no width at all. Painting then cuts out
 * the middle, while the tool tip and the accessible name are given the full text.
 */
#include "Common/Views/BadgeView.h"

#include "Platform/Desktop/Look/Appearance.h"
#include "Platform/Desktop/Look/PlainText.h"

#include <QPainter>

namespace {

constexpr QSize inset(6, 2);

}

BadgeView::BadgeView(QWidget* parent)
    : TintedBackgroundView(parent)
{
    setFont(Appearance::font(11));
    setTintColor(SystemColor::SecondaryLabel);
    setCornerRadius(4);
    setSizePolicy(QSizePolicy::Maximum, QSizePolicy::Fixed);
}

void BadgeView::setText(const QString& text)
{
    m_text = text;
    setAccessibleName(text);
    setToolTip(PlainText::toolTip(text));
    updateGeometry();
    update();
}

QSize BadgeView::sizeHint() const
{
    // The inset counts on both sides: a text of 40 by 14 asks for 52 by 18.
    return fontMetrics().size(Qt::TextSingleLine, m_text) + 2 * inset;
}

QSize BadgeView::minimumSizeHint() const { return { 0, sizeHint().height() }; }

void BadgeView::paintEvent(QPaintEvent* event)
{
    TintedBackgroundView::paintEvent(event);
    QPainter painter(this);
    painter.setPen(SystemColor(SystemColor::Label).color());
    painter.drawText(rect(), Qt::AlignCenter,
        fontMetrics().elidedText(m_text, Qt::ElideMiddle, width() - 2 * inset.width()));
}
