#pragma once

#include <QPainter>
#include <QStyle>
#include <QStyleOption>

/// The few shapes that all controls are made of.
namespace ControlShapes {

constexpr qreal cornerRadius = 5.5;

/// The colour of the text around it at this strength: right on light and on dark ground.
inline QColor tint(const QStyleOption& option, double strength)
{
    auto color = option.palette.color(QPalette::WindowText);
    color.setAlphaF(strength);
    return color;
}

inline bool isEnabled(const QStyleOption& option) { return option.state & QStyle::State_Enabled; }
inline bool isHovered(const QStyleOption& option)
{
    return isEnabled(option) && option.state & QStyle::State_MouseOver;
}
/// The keys go here, and the user works with the keyboard.
inline bool showsFocus(const QStyleOption& option)
{
    return option.state & QStyle::State_HasFocus
        && option.state & QStyle::State_KeyboardFocusChange;
}

inline QColor outline(const QStyleOption& option)
{
    return isEnabled(option) ? option.palette.color(QPalette::Mid) : tint(option, 0.25);
}

inline void box(QPainter& painter, const QRectF& rect, const QBrush& fill, const QPen& pen,
    qreal radius = cornerRadius)
{
    const auto inset = pen.style() == Qt::NoPen ? 0 : pen.widthF() / 2;
    painter.save();
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setBrush(fill);
    painter.setPen(pen);
    painter.drawRoundedRect(rect.adjusted(inset, inset, -inset, -inset), radius, radius);
    painter.restore();
}

/// The column of check marks in a menu that also has pictures; elsewhere the two share theirs.
inline int menuMarkWidth(const QStyleOptionMenuItem& item)
{
    return item.menuHasCheckableItems && item.maxIconWidth > 0 ? 20 : 0;
}

/// An open arrow, pointing down before it is turned.
inline void chevron(
    QPainter& painter, const QPointF& center, qreal size, const QColor& color, int degrees)
{
    painter.save();
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(QPen(color, 1.5, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
    painter.setBrush(Qt::NoBrush);
    painter.translate(center);
    painter.rotate(degrees);
    const QPointF points[] = { { -size, -size / 2 }, { 0, size / 2 }, { size, -size / 2 } };
    painter.drawPolyline(points, 3);
    painter.restore();
}

inline void tick(QPainter& painter, const QPointF& center, const QColor& color)
{
    painter.save();
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(QPen(color, 1.9, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
    painter.translate(center);
    const QPointF points[] = { { -3.8, 0.4 }, { -1.1, 3.1 }, { 3.8, -2.8 } };
    painter.drawPolyline(points, 3);
    painter.restore();
}

}
