#include "Features/MenuEditor/Views/Designer/MenuDesignerOutline.h"

#include "Features/MenuEditor/Views/Designer/MenuDesignerView.h"
#include "Features/MenuEditor/Views/Designer/PoofEffect.h"
#include "Features/MenuEditor/Views/DragPayload.h"
#include "Platform/Desktop/SystemColor.h"

#include <QDragMoveEvent>
#include <QKeyEvent>
#include <QMimeData>
#include <QPainter>
#include <QScrollBar>

namespace {

constexpr auto onTheRow = MenuDesignerView::onTheRow;
constexpr int openingDelay = 700;
/// Of a row's height, above and below the part that means the row itself.
constexpr double gapOfGroup = 0.25;
constexpr double gapOfPlainRow = 0.375;

}

MenuDesignerOutline::MenuDesignerOutline(MenuDesignerView& designer)
    : m_designer(designer)
{
    setAcceptDrops(true);
    setAutoExpandDelay(openingDelay);
    setDropIndicatorShown(false);
}

void MenuDesignerOutline::dragEnterEvent(QDragEnterEvent* event)
{
    // Closed groups open only in this state.
    setState(DraggingState);
    event->setAccepted(event->mimeData()->hasText());
}

void MenuDesignerOutline::dragMoveEvent(QDragMoveEvent* event)
{
    // Scrolls at the edges and opens the group under a waiting pointer.
    OutlineView::dragMoveEvent(event);

    const auto place = placeAt(event->position().toPoint());
    const auto action = m_designer.validateDrop(DragPayload::lines(*event->mimeData()),
        m_designer.menuItem(place.parent), place.childIndex);
    mark(action == Qt::IgnoreAction ? std::nullopt : std::optional(place));
    event->setDropAction(action);
    event->setAccepted(action != Qt::IgnoreAction);
}

void MenuDesignerOutline::dragLeaveEvent(QDragLeaveEvent* event)
{
    OutlineView::dragLeaveEvent(event);
    mark({});
}

void MenuDesignerOutline::dropEvent(QDropEvent* event)
{
    const auto place = m_markedPlace;
    QDragLeaveEvent end;
    dragLeaveEvent(&end);
    event->setAccepted(place
        && m_designer.acceptDrop(DragPayload::lines(*event->mimeData()),
            m_designer.menuItem(place->parent), place->childIndex));
}

void MenuDesignerOutline::dragEnded(const QMimeData& data, DragEnd end)
{
    const auto position = QCursor::pos();
    if (end == DragEnd::Refused && !isInside(position)
        && m_designer.removeDraggedOut(DragPayload::lines(data)))
        showPoof(position);
}

bool MenuDesignerOutline::isInside(const QPoint& screenPosition) const
{
    // Its whole length, also what is scrolled out of sight.
    const auto* bar = verticalScrollBar();
    return viewport()
        ->rect()
        .adjusted(0, -bar->value(), 0, bar->maximum() - bar->value())
        .contains(viewport()->mapFromGlobal(screenPosition));
}

void MenuDesignerOutline::keyPressEvent(QKeyEvent* event)
{
    if (!m_designer.handleKey(*event))
        OutlineView::keyPressEvent(event);
}

MenuDesignerOutline::Place MenuDesignerOutline::placeAt(const QPoint& pointer) const
{
    const auto row = indexAt(pointer);
    if (!row.isValid())
        return { {}, model()->rowCount() };
    const auto item = m_designer.menuItem(row);
    const auto gap = item && item->isSubmenu() ? gapOfGroup : gapOfPlainRow;
    const auto rect = visualRect(row);
    const auto depth = double(pointer.y() - rect.top()) / rect.height();
    if (depth < gap)
        return gapBetween(indexAbove(row), row, pointer.x());
    if (depth > 1 - gap)
        return gapBetween(row, indexBelow(row), pointer.x());
    return { row, onTheRow };
}

MenuDesignerOutline::Place MenuDesignerOutline::gapBetween(
    QModelIndex above, const QModelIndex& below, int pointerX) const
{
    if (!above.isValid())
        return { {}, 0 };
    if (below.isValid() && below.parent() == above)
        return { above, 0 };
    // Below the last row of a group the gap belongs to several levels.
    while (above.parent() != below.parent() && pointerX < visualRect(above).left())
        above = above.parent();
    return { above.parent(), above.row() + 1 };
}

void MenuDesignerOutline::mark(const std::optional<Place>& place)
{
    m_markedPlace = place;
    viewport()->update();
}

void MenuDesignerOutline::paintEvent(QPaintEvent* event)
{
    OutlineView::paintEvent(event);
    if (!m_markedPlace)
        return;
    // On a selected row the accent colour wouldn't be seen.
    const auto isOnSelection
        = m_markedPlace->childIndex == onTheRow && isSelected(m_markedPlace->parent);
    QPainter painter(viewport());
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(QPen(isOnSelection ? Qt::white : SystemColor(SystemColor::Accent).color(), 2));
    paintMark(painter);
}

void MenuDesignerOutline::paintMark(QPainter& painter) const
{
    const auto& [parent, childIndex] = *m_markedPlace;
    if (childIndex == onTheRow) {
        painter.drawRoundedRect(QRectF(visualRect(parent)).adjusted(2, 2, -3, -2), 5, 5);
        return;
    }
    constexpr double knob = 3;
    const QPointF start(visualRect(model()->index(0, 0, parent)).left() + knob + 1,
        std::max<double>(gapY(*m_markedPlace), knob + 1));
    painter.drawEllipse(start, knob, knob);
    painter.drawLine(start + QPointF(knob, 0), QPointF(viewport()->width() - 8, start.y()));
}

int MenuDesignerOutline::gapY(const Place& gap) const
{
    if (gap.childIndex < model()->rowCount(gap.parent))
        return visualRect(model()->index(gap.childIndex, 0, gap.parent)).top();
    auto last = gap.parent;
    while (model()->hasChildren(last) && (last == gap.parent || isExpanded(last)))
        last = model()->index(model()->rowCount(last) - 1, 0, last);
    return last.isValid() ? visualRect(last).bottom() + 1 : 0;
}
