/*
 * Paints push buttons, tool buttons, check boxes, radio buttons and the small arrows. Each is
 * built up in layers, where a later one covers an earlier: first the body, then a shade for
 * pressed or else for hovered, then the focus ring. The texts and pictures of buttons are left to
 * Fusion, which gets a changed copy of the option. Check boxes and radio buttons share the colour
 * of their outline and the way that focus is shown within the mark.
 */
#include "Platform/Desktop/Look/ApplicationStyle.h"
#include "Platform/Desktop/Look/ControlShapes.h"

using namespace ControlShapes;

namespace {

bool isDefault(const QStyleOption& option)
{
    const auto* button = qstyleoption_cast<const QStyleOptionButton*>(&option);
    return button && button->features & QStyleOptionButton::DefaultButton;
}

bool isPressed(const QStyleOption& option)
{
    // A button that stays down looks the same as one that is being held.
    return option.state & (QStyle::State_Sunken | QStyle::State_On);
}

}

void ApplicationStyle::drawPushButton(const QStyleOption& option, QPainter& painter) const
{
    const auto* button = qstyleoption_cast<const QStyleOptionButton*>(&option);
    const auto isFlat = button && button->features & QStyleOptionButton::Flat;
    // A default button that is disabled loses the accent and looks like any other disabled one.
    const auto isAccented = isDefault(option) && isEnabled(option);

    auto fill = isAccented ? option.palette.color(QPalette::Highlight)
                           : option.palette.color(QPalette::Button);
    // darker(112) divides the brightness by 1.12, so 224 becomes 200: the edge shows against its
    // own fill.
    QPen pen(isAccented ? fill.darker(112) : outline(option), 1);
    // A flat button has no body, but the shades for pressing and hovering and the focus ring are
    // still drawn below.
    if (isFlat) {
        fill = Qt::transparent;
        pen = Qt::NoPen;
    }
    const QRectF rect = option.rect;
    box(painter, rect, fill, pen);
    if (isPressed(option))
        box(painter, rect, isAccented ? QColor(0, 0, 0, 40) : tint(option, 0.12), Qt::NoPen);
    else if (isHovered(option))
        box(painter, rect, isAccented ? QColor(255, 255, 255, 25) : tint(option, 0.05), Qt::NoPen);
    // A ring in the highlight colour would vanish on the accented fill, which has the same colour.
    // There it is thin, white and 2 pixels further in, and its radius shrinks by the same 2 to run
    // parallel to the edge.
    if (showsFocus(option)) {
        const auto ring
            = isAccented ? QColor(255, 255, 255, 190) : option.palette.color(QPalette::Highlight);
        const auto inset = isAccented ? 2 : 0;
        box(painter, rect.adjusted(inset, inset, -inset, -inset), Qt::NoBrush,
            QPen(ring, isAccented ? 1 : 2), cornerRadius - inset);
    }
}

void ApplicationStyle::drawPushButtonLabel(
    const QStyleOption& option, QPainter& painter, const QWidget* widget) const
{
    const auto* button = qstyleoption_cast<const QStyleOptionButton*>(&option);
    if (!button)
        return;
    auto label = *button;
    // The same condition as for the accent in drawPushButton(). The two must agree, or the text
    // would have the wrong colour for its ground.
    if (isDefault(option) && isEnabled(option))
        label.palette.setColor(
            QPalette::ButtonText, option.palette.color(QPalette::HighlightedText));
    QProxyStyle::drawControl(CE_PushButtonLabel, &label, &painter, widget);
}

void ApplicationStyle::drawToolButton(
    const QStyleOptionComplex& option, QPainter& painter, const QWidget* widget) const
{
    const auto* button = qstyleoption_cast<const QStyleOptionToolButton*>(&option);
    if (!button)
        return;
    QRectF rect = option.rect;
    // At scales such as 1.04 the toolkit doesn't always erase what lies on the edge.
    if (option.state & State_AutoRaise)
        rect.adjust(1, 1, -1, -1);
    else
        box(painter, rect, option.palette.button(), QPen(outline(option), 1));

    // A chosen entry of a toolbar is marked calmly, since it stays marked.
    if (isPressed(option))
        box(painter, rect, tint(option, 0.10), Qt::NoPen, 7);
    else if (isHovered(option))
        box(painter, rect, tint(option, 0.05), Qt::NoPen, 7);
    if (showsFocus(option))
        box(painter, rect, Qt::NoBrush, QPen(option.palette.highlight(), 2));

    QStyleOptionToolButton label = *button;
    // Being held down shows in the shade alone; the label is drawn as for a button at rest.
    label.state &= ~State_Sunken;
    // The picture would stand closer to the top than the text to the bottom.
    if (button->toolButtonStyle == Qt::ToolButtonTextUnderIcon)
        label.rect.adjust(0, 3, 0, 0);
    // With a menu of its own the button has two parts: the label keeps to the first, and the arrow
    // stands in the middle of the second.
    const auto hasMenuButton = button->features & QStyleOptionToolButton::MenuButtonPopup;
    if (hasMenuButton) {
        const auto arrow = subControlRect(CC_ToolButton, button, SC_ToolButtonMenu, widget);
        label.rect = subControlRect(CC_ToolButton, button, SC_ToolButton, widget);
        chevron(painter, QRectF(arrow).center(), 3, option.palette.color(QPalette::ButtonText), 0);
    }
    QProxyStyle::drawControl(CE_ToolButtonLabel, &label, &painter, widget);
}

namespace {

/// Without a text in it, only the outline shows that something can be marked here.
QColor markOutline(const QStyleOption& option)
{
    return isEnabled(option) ? option.palette.color(QPalette::Dark) : outline(option);
}

/// Within the mark, which may fill its widget.
void drawMarkFocus(const QStyleOption& option, QPainter& painter, const QRectF& mark, qreal radius)
{
    if (!showsFocus(option))
        return;
    if (option.state & (QStyle::State_On | QStyle::State_NoChange))
        box(painter, mark.adjusted(1.5, 1.5, -1.5, -1.5), Qt::NoBrush, QPen(Qt::white, 1),
            radius - 1.5);
    else
        box(painter, mark, Qt::NoBrush, QPen(option.palette.highlight(), 2), radius);
}

}

void ApplicationStyle::drawCheckBox(const QStyleOption& option, QPainter& painter) const
{
    // The mark is always 16 by 16 and centred, whatever size the option gives it.
    QRectF rect(0, 0, 16, 16);
    rect.moveCenter(QRectF(option.rect).center());
    // Partly checked counts as marked: it gets the same fill, with a dash in place of the tick.
    const auto isMarked = option.state & (State_On | State_NoChange);
    const auto accent
        = isEnabled(option) ? option.palette.color(QPalette::Highlight) : tint(option, 0.3);

    if (!isMarked) {
        box(painter, rect, option.palette.base(), QPen(markOutline(option), 1.2), 4);
        if (isHovered(option))
            box(painter, rect, tint(option, 0.05), Qt::NoPen, 4);
    } else {
        // Stands out from a selected row too.
        const auto isOnSelection = option.state & State_Selected;
        box(painter, rect, accent, isOnSelection ? QPen(Qt::white, 1.2) : QPen(Qt::NoPen), 4);
        // The dash is 8 by 2, which leaves 4 pixels free at either side of the 16.
        if (option.state & State_NoChange)
            box(painter, QRectF(rect.left() + 4, rect.center().y() - 1, 8, 2), Qt::white, Qt::NoPen,
                1);
        else
            tick(painter, rect.center(), Qt::white);
    }
    drawMarkFocus(option, painter, rect, 4);
}

void ApplicationStyle::drawRadioButton(const QStyleOption& option, QPainter& painter) const
{
    QRectF rect(0, 0, 16, 16);
    rect.moveCenter(QRectF(option.rect).center());
    if (option.state & State_On) {
        box(painter, rect,
            isEnabled(option) ? option.palette.color(QPalette::Highlight) : tint(option, 0.3),
            Qt::NoPen, 8);
        // 5 pixels off each side of 16 leave a dot of 6, and a radius of 3 makes it round, as 8
        // does for the whole mark.
        box(painter, rect.adjusted(5, 5, -5, -5), Qt::white, Qt::NoPen, 3);
    } else {
        box(painter, rect, option.palette.base(), QPen(markOutline(option), 1.2), 8);
        if (isHovered(option))
            box(painter, rect, tint(option, 0.05), Qt::NoPen, 8);
    }
    drawMarkFocus(option, painter, rect, 8);
}

void ApplicationStyle::drawLabelFocus(const QStyleOption& option, QPainter& painter) const
{
    if (showsFocus(option))
        box(painter, option.rect, Qt::NoBrush, QPen(option.palette.highlight(), 2), 4);
}

void ApplicationStyle::drawArrow(
    PrimitiveElement element, const QStyleOption& option, QPainter& painter) const
{
    // The chevron points down at 0 and turns clockwise, so 90 is left and 180 is up. Every other
    // element is taken as an arrow to the right.
    const auto degrees = element == PE_IndicatorArrowDown ? 0
        : element == PE_IndicatorArrowLeft                ? 90
        : element == PE_IndicatorArrowUp                  ? 180
                                                          : -90;
    // Shrinks to fit a small place: 6 by 10 gives 3, while anything from 7 by 7 on gives 3.5.
    const auto size = std::min({ option.rect.width() / 2.0, option.rect.height() / 2.0, 3.5 });
    auto color = option.palette.color(QPalette::WindowText);
    color.setAlphaF(isEnabled(option) ? 0.7 : 0.3);
    // Comes after the fading and replaces the colour whole, so an arrow on a selected row is drawn
    // at full strength.
    if (option.state & State_Selected)
        color = option.palette.color(QPalette::HighlightedText);
    chevron(painter, QRectF(option.rect).center(), size, color, degrees);
}

void ApplicationStyle::drawBranch(const QStyleOption& option, QPainter& painter) const
{
    // Rows without children get no mark. For the others the chevron points down when open and to
    // the right when closed.
    if (!(option.state & State_Children))
        return;
    const auto color = option.state & State_Selected
        ? option.palette.color(QPalette::HighlightedText)
        : tint(option, 0.6);
    chevron(painter, QRectF(option.rect).center(), 3.5, color, option.state & State_Open ? 0 : -90);
}
