/*
 * Paints an outline row in layers: the style's panel with the selection, then the icon, the title
 * and, where the cell asks for it, a line along the bottom. The cell comes from the model through
 * its own role, and its distances count from the row's left edge.
 */
#include "Features/MenuEditor/Views/Designer/OutlineCell.h"

#include "Platform/Desktop/Look/Appearance.h"

#include <QPainter>

namespace {

constexpr int iconSize = 16;
constexpr int rightInset = 8;
constexpr int lineX = 24;
constexpr auto faintIcon = 0.4;

void paintIcon(QPainter& painter, const QStyleOptionViewItem& option, const OutlineCell& cell)
{
    const auto& row = option.rect;
    QRect place(row.left() + cell.iconX, 0, iconSize, iconSize);
    // Centres the icon: in a row 24 high it starts (24 - 16) / 2 = 4 below the top.
    place.moveTop(row.top() + (row.height() - iconSize) / 2);
    painter.setOpacity(cell.isFaint ? faintIcon : 1);
    cell.icon.paint(&painter, place, Qt::AlignCenter,
        option.state & QStyle::State_Selected ? QIcon::Selected : QIcon::Normal);
}

void paintTitle(QPainter& painter, const QStyleOptionViewItem& option, const OutlineCell& cell)
{
    const auto isSelected = option.state & QStyle::State_Selected;
    // Selection comes before faintness here, while a faint icon stays faint when selected.
    const auto color = isSelected ? option.palette.color(QPalette::HighlightedText)
        : cell.isFaint            ? SystemColor(SystemColor::TertiaryLabel).color()
                                  : SystemColor(SystemColor::Label).color();
    const auto place = option.rect.adjusted(cell.titleX, 0, -rightInset, 0);
    // The icon's opacity is still set on the painter and would fade the title.
    painter.setOpacity(1);
    painter.setFont(Appearance::font());
    painter.setPen(color);
    painter.drawText(place, Qt::AlignLeft | Qt::AlignVCenter | Qt::TextSingleLine,
        painter.fontMetrics().elidedText(cell.title, Qt::ElideRight, place.width()));
}

}

void OutlineCellDelegate::paint(
    QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const
{
    option.widget->style()->drawPrimitive(
        QStyle::PE_PanelItemViewItem, &option, painter, option.widget);

    const auto cell = index.data(OutlineCell::role).value<OutlineCell>();
    painter->save();
    paintIcon(*painter, option, cell);
    paintTitle(*painter, option, cell);
    if (cell.hasSeparatorLine) {
        painter->setOpacity(1);
        // Moving the top down by the height less one leaves a strip one pixel high.
        painter->fillRect(option.rect.adjusted(lineX, option.rect.height() - 1, -rightInset, 0),
            SystemColor(SystemColor::Separator).color());
    }
    painter->restore();
}
