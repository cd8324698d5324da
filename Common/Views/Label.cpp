/*
 * Shows a plain text whose colour follows the colour scheme. A change of scheme or of the text's
 * colour ends in applyTextColor(), which writes the resolved colour into the widget's palette, and
 * painting reads it from there. An elided label skips QLabel's own painting and draws one
 * shortened line instead.
 */
#include "Common/Views/Label.h"

#include "Platform/Desktop/Look/Appearance.h"

#include <QPainter>
#include <QStyleOptionFocusRect>

Label::Label(const QString& text, double fontSize, QFont::Weight weight, SystemColor color)
    : QLabel(text)
    , m_textColor(color)
{
    setTextFormat(Qt::PlainText);
    // On the ground of a list Qt would take another one.
    setForegroundRole(QPalette::WindowText);
    setFont(Appearance::font(fontSize, weight));
    Appearance::shared()
        .schemes()
        .subscribe([this](ColorScheme) { applyTextColor(); })
        .disposedBy(m_disposeBag);
}

void Label::setTextColor(SystemColor color)
{
    m_textColor = color;
    applyTextColor();
}

void Label::setElided(bool isElided)
{
    m_isElided = isElided;
    updateGeometry();
    update();
}

QSize Label::minimumSizeHint() const
{
    // Without a minimum width a layout may squeeze an elided label below its text. The height
    // stays, so the line isn't cut.
    const auto size = QLabel::minimumSizeHint();
    return m_isElided ? QSize(0, size.height()) : size;
}

void Label::paintEvent(QPaintEvent* event)
{
    if (!m_isElided)
        QLabel::paintEvent(event);
    QPainter painter(this);
    if (m_isElided) {
        painter.setPen(palette().color(foregroundRole()));
        painter.drawText(contentsRect(), int(alignment() | Qt::TextSingleLine),
            fontMetrics().elidedText(text(), Qt::ElideRight, contentsRect().width()));
    }
    // The keys may be in the field that it stands in for while a screen reader says it.
    if (hasFocus() && !focusProxy()) {
        QStyleOptionFocusRect option;
        option.initFrom(this);
        style()->drawPrimitive(QStyle::PE_FrameFocusRect, &option, &painter, this);
    }
}

void Label::applyTextColor()
{
    auto palette = this->palette();
    // The disabled group is left alone, so a disabled label keeps the palette's own colour for
    // that state.
    palette.setColor(QPalette::Active, QPalette::WindowText, m_textColor.color());
    palette.setColor(QPalette::Inactive, QPalette::WindowText, m_textColor.color());
    setPalette(palette);
}
