#include "Features/MenuEditor/Views/Designer/MenuDesignerOutline.h"

#include "Features/MenuEditor/Views/Designer/MenuDesignerView.h"
#include "Features/MenuEditor/Views/Designer/PoofEffect.h"
#include "Features/MenuEditor/Views/DragPayload.h"
#include "Platform/Base/Localized.h"
#include "Platform/Desktop/Look/SystemColor.h"

#include <QDragMoveEvent>
#include <QKeyEvent>
#include <QMimeData>
#include <QPainter>
#include <QScrollBar>

using namespace std::chrono_literals;

namespace {

constexpr auto onTheRow = MenuDesignerView::onTheRow;
constexpr auto openingDelay = 700ms;
constexpr auto scrollInterval = 20ms;
/// Who finds a row by typing its name may correct that; Backspace would else delete the row.
constexpr auto longestTypingPause = 2000ms;
constexpr int scrollMargin = 20;
constexpr int slowestStep = 5;
/// Nobody wants to hold a row for half a minute until it has passed hundreds of others.
constexpr int fastestStep = 24;
constexpr int stepsUntilFaster = 5;
/// Of a row's height, above and below the part that means the row itself. One that can hold nothing
/// has no such part: people aim for its middle, too.
constexpr double gapOfGroup = 0.25;
constexpr double gapOfPlainRow = 0.5;

}

MenuDesignerOutline::MenuDesignerOutline(MenuDesignerView& designer)
    : m_designer(designer)
{
    setAcceptDrops(true);
    setDropIndicatorShown(false);
    // Qt's own timers would also close groups that are open, and stop scrolling under a pointer
    // that rests at the edge.
    m_openingTimer.setSingleShot(true);
    m_openingTimer.setInterval(openingDelay);
    connect(&m_openingTimer, &QTimer::timeout, this, [this] { expand(m_rowUnderDrag); });
    m_scrollTimer.setInterval(scrollInterval);
    connect(&m_scrollTimer, &QTimer::timeout, this, &MenuDesignerOutline::scrollAtEdges);
}

void MenuDesignerOutline::dragEnterEvent(QDragEnterEvent* event)
{
    event->setAccepted(!DragPayload::lines(*event->mimeData()).isEmpty());
    // Nobody is told when a drag leaves that was refused.
    if (event->isAccepted())
        m_scrollTimer.start();
    m_stepsAtEdge = 0;
}

void MenuDesignerOutline::dragMoveEvent(QDragMoveEvent* event)
{
    const auto pointer = event->position().toPoint();
    m_draggedLines = DragPayload::lines(*event->mimeData());
    const auto action = followDrag(pointer);
    if (action == Qt::IgnoreAction && scrollStepAt(pointer) != 0) {
        // The drag would keep to a refusal until the pointer moves, and other rows come under it.
        event->acceptProposedAction();
        return;
    }
    event->setDropAction(action);
    event->setAccepted(action != Qt::IgnoreAction);
}

Qt::DropAction MenuDesignerOutline::followDrag(const QPoint& pointer)
{
    const auto place = placeAt(pointer);
    // A group that opens beside a gap would take the place that is being aimed at.
    const auto row = place.childIndex == onTheRow ? place.parent : QModelIndex();
    if (row != m_rowUnderDrag) {
        m_rowUnderDrag = row;
        m_openingTimer.start();
    }
    const auto action = m_designer.validateDrop(
        m_draggedLines, m_designer.menuItem(place.parent), place.childIndex);
    mark(action == Qt::IgnoreAction ? std::nullopt : std::optional(place));
    return action;
}

int MenuDesignerOutline::scrollStepAt(const QPoint& pointer) const
{
    const auto* bar = verticalScrollBar();
    const auto step = std::clamp(m_stepsAtEdge / stepsUntilFaster, slowestStep, fastestStep);
    if (pointer.y() < scrollMargin)
        return std::max(-step, bar->minimum() - bar->value());
    if (pointer.y() > viewport()->height() - scrollMargin)
        return std::min(step, bar->maximum() - bar->value());
    return 0;
}

void MenuDesignerOutline::scrollAtEdges()
{
    const auto pointer = viewport()->mapFromGlobal(QCursor::pos());
    const auto step = scrollStepAt(pointer);
    m_stepsAtEdge = step == 0 ? 0 : m_stepsAtEdge + 1;
    if (step == 0)
        return;
    auto* bar = verticalScrollBar();
    bar->setValue(bar->value() + step);
    followDrag(pointer);
}

void MenuDesignerOutline::dragLeaveEvent(QDragLeaveEvent*)
{
    m_openingTimer.stop();
    m_scrollTimer.stop();
    m_rowUnderDrag = QModelIndex();
    mark({});
}

void MenuDesignerOutline::dropEvent(QDropEvent* event)
{
    const auto place = m_markedPlace;
    QDragLeaveEvent end;
    dragLeaveEvent(&end);
    event->setAccepted(place
        && m_designer.acceptDrop(
            m_draggedLines, m_designer.menuItem(place->parent), place->childIndex));
}

void MenuDesignerOutline::dragEnded(const QMimeData& data, DragEnd end)
{
    const auto position = QCursor::pos();
    if (end == DragEnd::Refused && !isInside(position)
        && m_designer.removeDraggedOut(DragPayload::lines(data)))
        showPoof(position);
}

QString MenuDesignerOutline::refusalSign(const QPoint& position) const
{
    return isInside(position) ? QString() : localized("移除");
}

bool MenuDesignerOutline::isInside(const QPoint& screenPosition) const
{
    // In the window its whole length, also what is scrolled out of sight: who drags a row to the
    // edge to scroll easily goes too far.
    const auto* bar = verticalScrollBar();
    return window()->frameGeometry().contains(screenPosition)
        && viewport()
               ->rect()
               .adjusted(0, -bar->value(), 0, bar->maximum() - bar->value())
               .contains(viewport()->mapFromGlobal(screenPosition));
}

void MenuDesignerOutline::keyPressEvent(QKeyEvent* event)
{
    const bool isCorrection = event->key() == Qt::Key_Backspace && m_sinceLetter.isValid()
        && !m_sinceLetter.hasExpired(longestTypingPause.count());
    const bool isLetter = !event->text().isEmpty() && event->text().front().isPrint();
    if (isCorrection || isLetter)
        m_sinceLetter.start();
    if (!isCorrection && !m_designer.handleKey(*event))
        OutlineView::keyPressEvent(event);
}

/// Leaves room below the last row of a long menu: clicks and drops there mean the top level.
void MenuDesignerOutline::updateGeometries()
{
    auto* bar = verticalScrollBar();
    const auto position = bar->value();
    OutlineView::updateGeometries();
    if (bar->maximum() == 0)
        return;
    constexpr int room = 28;
    bar->setMaximum(bar->maximum() + room);
    bar->setValue(position);
}

void MenuDesignerOutline::scrollTo(const QModelIndex& row, ScrollHint hint)
{
    // Qt takes that room away first, and all rows would move under the pointer.
    if (hint == EnsureVisible && viewport()->rect().contains(visualRect(row)))
        return;
    OutlineView::scrollTo(row, hint);
    updateGeometries();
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
    if (depth >= 1 - gap)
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
    const auto y = std::clamp<double>(gapY(*m_markedPlace), knob + 1,
        std::max<double>(viewport()->height() - knob - 1, knob + 1));
    const QPointF start(visualRect(model()->index(0, 0, parent)).left() + knob + 1, y);
    painter.drawEllipse(start, knob, knob);
    painter.drawLine(start + QPointF(knob, 0), QPointF(viewport()->width() - 8, y));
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
