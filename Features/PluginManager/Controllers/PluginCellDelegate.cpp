#include "Features/PluginManager/Controllers/PluginCellDelegate.h"

#include "Features/PluginManager/Controllers/PluginTableModel.h"
#include "Platform/Desktop/Look/Appearance.h"

#include <QPainter>

namespace {

constexpr int rowHeight = 44;
constexpr int inset = 3;
constexpr int symbolWidth = 14;
constexpr int spacing = 4;

/// Writes texts into one row.
class CellPainter {
public:
    CellPainter(QPainter& painter, const QStyleOptionViewItem& option)
        : m_painter(painter)
        , m_option(option)
    {
    }

    /// Answers the width that it takes.
    int draw(const PluginCell::Text& text, const QRect& place, Qt::Alignment alignment) const
    {
        const bool isSelected = m_option.state & QStyle::State_Selected;
        m_painter.setFont(Appearance::font(text.size, text.weight));
        m_painter.setPen(
            isSelected ? m_option.palette.color(QPalette::HighlightedText) : text.color.color());
        const auto shown
            = m_painter.fontMetrics().elidedText(text.text, Qt::ElideRight, place.width());
        m_painter.drawText(place, int(alignment | Qt::TextSingleLine), shown);
        return m_painter.fontMetrics().horizontalAdvance(shown);
    }

private:
    QPainter& m_painter;
    const QStyleOptionViewItem& m_option;
};

}

QSize PluginCellDelegate::sizeHint(const QStyleOptionViewItem&, const QModelIndex&) const
{
    return { 0, rowHeight };
}

void PluginCellDelegate::paint(
    QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const
{
    option.widget->style()->drawPrimitive(
        QStyle::PE_PanelItemViewItem, &option, painter, option.widget);
    const auto cell = index.data(PluginCell::role).value<PluginCell>();
    auto place = option.rect.adjusted(inset, 0, -inset, 0);
    painter->save();
    const CellPainter cells(*painter, option);
    if (cell.isStacked && !cell.detail.text.isEmpty()) {
        const auto middle = place.center().y();
        cells.draw(cell.title, { place.topLeft(), QPoint(place.right(), middle) },
            Qt::AlignLeft | Qt::AlignBottom);
        cells.draw(cell.detail, { QPoint(place.left(), middle + 2), place.bottomRight() },
            Qt::AlignLeft | Qt::AlignTop);
    } else {
        if (!cell.symbol.text.isEmpty()) {
            cells.draw(cell.symbol, place, Qt::AlignLeft | Qt::AlignVCenter);
            place.setLeft(place.left() + symbolWidth);
        }
        const auto width = cells.draw(cell.title, place, Qt::AlignLeft | Qt::AlignVCenter);
        place.setLeft(place.left() + width + spacing);
        cells.draw(cell.detail, place, Qt::AlignLeft | Qt::AlignVCenter);
    }
    painter->restore();
}
