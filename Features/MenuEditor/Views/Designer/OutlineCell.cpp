#include "Features/MenuEditor/Views/Designer/OutlineCell.h"

#include "Core/Data/IconLoader.h"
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
    place.moveTop(row.top() + (row.height() - iconSize) / 2);
    painter.setOpacity(cell.isFaint ? faintIcon : 1);
    cell.icon.paint(&painter, place, Qt::AlignCenter,
        option.state & QStyle::State_Selected ? QIcon::Selected : QIcon::Normal);
}

void paintTitle(QPainter& painter, const QStyleOptionViewItem& option, const OutlineCell& cell)
{
    const auto isSelected = option.state & QStyle::State_Selected;
    const auto color = isSelected ? option.palette.color(QPalette::HighlightedText)
        : cell.isFaint            ? SystemColor(SystemColor::TertiaryLabel).color()
                                  : SystemColor(SystemColor::Label).color();
    const auto place = option.rect.adjusted(cell.titleX, 0, -rightInset, 0);
    painter.setOpacity(1);
    painter.setFont(Appearance::font());
    painter.setPen(color);
    painter.drawText(place, Qt::AlignLeft | Qt::AlignVCenter | Qt::TextSingleLine,
        painter.fontMetrics().elidedText(cell.title, Qt::ElideRight, place.width()));
}

QImage whiteShape(const QImage& picture)
{
    auto shape = picture.convertToFormat(QImage::Format_ARGB32_Premultiplied);
    QPainter painter(&shape);
    painter.setCompositionMode(QPainter::CompositionMode_SourceIn);
    painter.fillRect(shape.rect(), Qt::white);
    return shape;
}

/// A blue picture would be lost on the blue of a selected row.
QImage withEdge(const QImage& picture, const QImage& whiteShape)
{
    auto edged = whiteShape;
    edged.fill(Qt::transparent);
    QPainter painter(&edged);
    for (const auto& side : { QPoint(-1, 0), QPoint(1, 0), QPoint(0, -1), QPoint(0, 1) })
        painter.drawImage(side, whiteShape);
    painter.drawImage(QPoint(), picture);
    return edged;
}

}

QIcon outlineIcon(const QImage& picture)
{
    QIcon icon(QPixmap::fromImage(picture));
    if (picture.isNull())
        return icon;
    const auto white = whiteShape(picture);
    icon.addPixmap(
        QPixmap::fromImage(IconLoader::isSymbol(picture) ? white : withEdge(picture, white)),
        QIcon::Selected);
    return icon;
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
        painter->fillRect(option.rect.adjusted(lineX, option.rect.height() - 1, -rightInset, 0),
            SystemColor(SystemColor::Separator).color());
    }
    painter->restore();
}
