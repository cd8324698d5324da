/*
 * Paints tool bars, menus, tabs and the headers of tables for ApplicationStyle. Grounds, markings
 * and lines are drawn here, while most texts are left to Fusion: the option is copied, the copy's
 * colours or place are changed, and the copy goes to QProxyStyle::drawControl(). The call names
 * the base class so that it doesn't come back to this style's own override. Functions that need
 * more than the plain option cast it first and draw nothing if it is of another kind.
 */
#include "Platform/Desktop/Look/ApplicationStyle.h"
#include "Platform/Desktop/Look/ControlShapes.h"
#include "Platform/Desktop/Look/SystemColor.h"

#include <QMenu>

using namespace ControlShapes;

void ApplicationStyle::drawToolBar(const QStyleOption& option, QPainter& painter) const
{
    painter.fillRect(option.rect, option.palette.window());
    const auto& rect = option.rect;
    // bottom() of a QRect is its last row within: for a bar 40 high that starts at 0, the line
    // fills row 39.
    painter.fillRect(QRect(rect.left(), rect.bottom(), rect.width(), 1), tint(option, 0.12));
}

void ApplicationStyle::drawMenuBarItem(
    const QStyleOption& option, QPainter& painter, const QWidget* widget) const
{
    const auto* item = qstyleoption_cast<const QStyleOptionMenuItem*>(&option);
    if (!item)
        return;
    painter.fillRect(option.rect, option.palette.window());
    if (isEnabled(option) && option.state & State_Selected)
        box(painter, option.rect.adjusted(1, 1, -1, -1),
            tint(option, option.state & State_Sunken ? 0.12 : 0.07), Qt::NoPen, 4);
    auto alignment = Qt::AlignCenter | Qt::TextShowMnemonic | Qt::TextDontClip | Qt::TextSingleLine;
    // Without the hint the "&" is still taken out of the text, but no letter is underlined.
    if (!styleHint(SH_UnderlineShortcut, &option, widget, nullptr))
        alignment |= Qt::TextHideMnemonic;
    drawItemText(&painter, option.rect, alignment, option.palette, isEnabled(option), item->text,
        QPalette::WindowText);
}

void ApplicationStyle::drawMenuFrame(const QStyleOption& option, QPainter& painter) const
{
    // Covers Fusion's line, which is too dark on light ground and black on dark.
    box(painter, option.rect, Qt::NoBrush, QPen(option.palette.color(QPalette::Mid), 1), 0);
}

void ApplicationStyle::drawMenuItem(
    const QStyleOption& option, QPainter& painter, const QWidget* widget) const
{
    const auto* item = qstyleoption_cast<const QStyleOptionMenuItem*>(&option);
    if (!item)
        return;
    // Only a separator without a text is a line, 8 pixels short at both ends: 184 wide in a menu
    // of 200. One with a text goes on and is drawn like an item.
    if (item->menuItemType == QStyleOptionMenuItem::Separator && item->text.isEmpty()) {
        const auto rect = option.rect.adjusted(8, 0, -8, 0);
        painter.fillRect(
            QRect(rect.left(), rect.center().y(), rect.width(), 1), tint(option, 0.12));
        return;
    }
    auto line = *item;
    // A heading can't be chosen, but is there to be read.
    const auto* menu = qobject_cast<const QMenu*>(widget);
    // The option doesn't say which action it belongs to, so the action is found by the middle of
    // its place. In a widget that isn't a QMenu there are no headings.
    const auto* action = menu ? menu->actionAt(option.rect.center()) : nullptr;
    // Only the disabled colour is changed, as a heading is drawn as a disabled item.
    if (action && action->property(menuHeadingProperty).toBool())
        line.palette.setColor(
            QPalette::Disabled, QPalette::Text, SystemColor(SystemColor::SecondaryLabel).color());
    if (isEnabled(option) && option.state & State_Selected) {
        box(painter, option.rect, option.palette.highlight(), Qt::NoPen, 4);
        // The marking is painted; Fusion adds text, picture and shortcut in its colours.
        line.palette.setColor(QPalette::Highlight, Qt::transparent);
    }
    // A plain tick instead of Fusion's box.
    if (line.checkType != QStyleOptionMenuItem::NotCheckable && line.checked) {
        const auto role
            = option.state & State_Selected ? QPalette::HighlightedText : QPalette::WindowText;
        const QPointF middle(option.rect.left() + 14, QRectF(option.rect).center().y());
        tick(painter, middle, option.palette.color(role));
    }
    // Tells Fusion that there is nothing to check, or it would draw its own mark over the tick.
    line.checkType = QStyleOptionMenuItem::NotCheckable;
    // The width is asked for the untouched item, since the copy no longer says that it can be
    // checked. The marking above was painted in option.rect and so still spans the full width.
    line.rect.setLeft(line.rect.left() + menuMarkWidth(*item));
    QProxyStyle::drawControl(CE_MenuItem, &line, &painter, widget);
}

void ApplicationStyle::drawTab(const QStyleOption& option, QPainter& painter) const
{
    const auto rect = option.rect.adjusted(1, 2, -1, -2);
    // The chosen tab doesn't change under the mouse; the focus ring may come on top of either
    // shade.
    if (option.state & State_Selected)
        box(painter, rect, tint(option, 0.10), Qt::NoPen);
    else if (isHovered(option))
        box(painter, rect, tint(option, 0.05), Qt::NoPen);
    if (showsFocus(option))
        box(painter, rect, Qt::NoBrush, QPen(option.palette.highlight(), 2));
}

void ApplicationStyle::drawHeaderSection(const QStyleOption& option, QPainter& painter) const
{
    const auto& rect = option.rect;
    painter.fillRect(rect, option.palette.window());
    if (isHovered(option))
        painter.fillRect(rect, tint(option, 0.04));
    painter.fillRect(QRect(rect.left(), rect.bottom(), rect.width(), 1), tint(option, 0.12));
    const auto* section = qstyleoption_cast<const QStyleOptionHeader*>(&option);
    const auto isLast = section
        && (section->position == QStyleOptionHeader::End
            || section->position == QStyleOptionHeader::OnlyOneSection);
    // The line parts a section from the next one, so the last has none. It leaves 5 pixels free
    // above and below: in a header 24 high it is 14 long.
    if (!isLast)
        painter.fillRect(
            QRect(rect.right(), rect.top() + 5, 1, rect.height() - 10), tint(option, 0.12));
}

void ApplicationStyle::drawHeaderLabel(
    const QStyleOption& option, QPainter& painter, const QWidget* widget) const
{
    const auto* section = qstyleoption_cast<const QStyleOptionHeader*>(&option);
    if (!section)
        return;
    // The title stands exactly above the texts of its column.
    constexpr auto cellInset = 3;
    auto label = *section;
    // Trades the header's margin for the inset of a cell, at the left edge only: with a margin of
    // 8 the label starts 3 - 8 = -5 pixels further on, that is 5 to the left.
    label.rect.adjust(cellInset - pixelMetric(PM_HeaderMargin, &option, widget), 0, 0, 0);
    QProxyStyle::drawControl(CE_HeaderLabel, &label, &painter, widget);
}

void ApplicationStyle::drawSortMark(
    const QStyleOption& option, QPainter& painter, const QWidget* widget) const
{
    const auto* section = qstyleoption_cast<const QStyleOptionHeader*>(&option);
    if (!section || section->sortIndicator == QStyleOptionHeader::None)
        return;
    // The place that Qt gives the mark lies near the top of the header.
    auto center = QRectF(option.rect).center();
    // The height of the widget replaces only the vertical place; sideways the mark stays where Qt
    // puts it.
    if (widget)
        center.setY(widget->height() / 2.0);
    // A chevron points down at 0 degrees, so half a turn makes it point up.
    const auto degrees = section->sortIndicator == QStyleOptionHeader::SortUp ? 180 : 0;
    chevron(painter, center, 3, tint(option, 0.7), degrees);
}
