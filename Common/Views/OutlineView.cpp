/*
 * Adds to Qt's tree the mouse, key and drag handling of a list that people arrange. A left press
 * records the row, the position and the selection before Qt changes it. The move, the release and
 * the double click that follow read this record to begin a drag, to withhold the release from Qt
 * or to bring the selection back. Clicks and the menu keys set the clicked row, which drawRow()
 * frames while a menu is open. A drag runs wholly inside startDrag(), which reports its end
 * through dragEnded().
 */
#include "Common/Views/OutlineView.h"

#include "Common/Views/DragSign.h"
#include "Common/Views/MenuShortcut.h"
#include "Platform/Desktop/Look/Appearance.h"
#include "Platform/Desktop/Look/ControlShapes.h"
#include "Platform/Desktop/Look/ScreenReader.h"

#include <QApplication>
#include <QContextMenuEvent>
#include <QDrag>
#include <QMenu>
#include <QMimeData>
#include <QTimer>

namespace {

/// Notices whether the user takes a drag back.
class DragWatch : public QObject {
public:
    // Create it right before QDrag::exec(): the timer fires in the event loop that runs there, and
    // of several event filters the one installed last is asked first.
    DragWatch()
    {
        // The drag takes all keys for itself; only what is installed after its begin sees them.
        QTimer::singleShot(0, this, [this] { qApp->installEventFilter(this); });
    }

    bool isCancelled() const { return m_isCancelled; }

    bool eventFilter(QObject*, QEvent* event) override
    {
        // One Escape is remembered for good. The key isn't swallowed, so the drag still sees it
        // and ends.
        m_isCancelled |= event->type() == QEvent::KeyPress
            && static_cast<QKeyEvent*>(event)->key() == Qt::Key_Escape;
        return false;
    }

private:
    bool m_isCancelled = false;
};

/// The row's place among its siblings and that of each parent, from the outermost.
QList<int> path(QModelIndex row)
{
    // The third child of the first outermost row gives {0, 2}. Lists compare number by number and
    // a shorter one comes first, so a parent sorts before its children.
    QList<int> path;
    for (; row.isValid(); row = row.parent())
        path.prepend(row.row());
    return path;
}

bool isBelow(QModelIndex row, const QModelIndex& ancestor)
{
    // Begins with the parent, so a row isn't below itself. Running out of parents leaves an
    // invalid row and gives false.
    do
        row = row.parent();
    while (row.isValid() && row != ancestor);
    return row.isValid();
}

void drawCount(QPixmap& picture, int count)
{
    constexpr int height = 18;
    const auto text = QString::number(count);
    QPainter painter(&picture);
    painter.setFont(Appearance::font(11, QFont::Bold));
    // At least as wide as high: a text of 7 pixels gives max(18, 17) = 18 and a circle, one of 20
    // gives 30.
    const int width = qMax(height, painter.fontMetrics().horizontalAdvance(text) + 10);
    // The painter counts in device-independent pixels; the pixmap's own width would be too large
    // on a scaled screen.
    const auto size = picture.deviceIndependentSize().toSize();
    const QRect badge(size.width() - width - 4, (size.height() - height) / 2, width, height);
    ControlShapes::box(
        painter, badge, SystemColor(SystemColor::Red).color(), Qt::NoPen, height / 2);
    painter.setPen(Qt::white);
    painter.drawText(badge, Qt::AlignCenter, text);
}

}

OutlineView::OutlineView(QWidget* parent)
    : QTreeView(parent)
{
    setHeaderHidden(true);
    setFrameShape(QFrame::NoFrame);
    setSelectionMode(ExtendedSelection);
    setEditTriggers(NoEditTriggers);
    setExpandsOnDoubleClick(false);
    setDragEnabled(true);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setVerticalScrollMode(ScrollPerPixel);
    connect(this, &QTreeView::collapsed, this, &OutlineView::deselectBelow);
    for (auto change : { &QTreeView::expanded, &QTreeView::collapsed })
        connect(this, change, this, [this](const QModelIndex& row) { sayChangedRow(*this, row); });
    addMenuShortcut(*this);
}

bool OutlineView::isSelected(const QModelIndex& row) const
{
    // There is no selection model before a model is set.
    return selectionModel() && selectionModel()->isSelected(row);
}

QModelIndexList OutlineView::selectedRows() const
{
    auto rows = selectionModel() ? selectionModel()->selectedIndexes() : QModelIndexList();
    // Qt promises no order for the selected indexes. Sorting by path puts them from top to bottom.
    std::ranges::sort(rows, std::less(), path);
    return rows;
}

void OutlineView::popUp(QMenu* menu, const QPoint& position)
{
    // popup() returns at once, so whatever has to follow the menu hangs on aboutToHide.
    m_menu = menu;
    connect(menu, &QMenu::aboutToHide, this, [this] {
        m_menu = nullptr;
        viewport()->update();
    });
    // The chosen entry is triggered after the menu has closed.
    connect(menu, &QMenu::aboutToHide, menu, &QObject::deleteLater);
    viewport()->update();
    menu->popup(position);
}

void OutlineView::startDrag(Qt::DropActions actions)
{
    const auto rows = draggedRows();
    auto* data = model()->mimeData(rows);
    if (!data)
        return;
    auto* drag = new QDrag(this);
    drag->setMimeData(data);
    drag->setPixmap(dragPicture(rows));
    // Beside the pointer, where it doesn't hide the place that the rows will go to.
    drag->setHotSpot({ -12, -2 });

    const DragSign sign(*drag, std::bind_front(&OutlineView::refusalSign, this));
    const DragWatch watch;
    // Events are handled while the drag runs, and one of them may delete the view. After that no
    // member may be touched.
    const QPointer self(this);
    const auto action = drag->exec(actions, Qt::MoveAction);
    if (!self)
        return;
    // The release that ended the drag went to the drag and not to mouseReleaseEvent(), so the
    // press is forgotten here.
    m_pressedRow = QModelIndex();
    setState(NoState);
    // Under Wayland other programs seem to take what they can't read.
    const bool isTaken = action != Qt::IgnoreAction && drag->target();
    // Escape matters only where nothing took the rows. target() is null for a drop outside this
    // program, which therefore doesn't count as Dropped.
    dragEnded(*data,
        isTaken                   ? DragEnd::Dropped
            : watch.isCancelled() ? DragEnd::Cancelled
                                  : DragEnd::Refused);
}

void OutlineView::keyPressEvent(QKeyEvent* event)
{
    m_isUsedByKeys = true;
    QTreeView::keyPressEvent(event);
    // The first key after a click makes the frame appear even if it leaves the current row where
    // it is.
    viewport()->update();
}

void OutlineView::focusInEvent(QFocusEvent* event)
{
    // Focus that comes by a click or from code leaves the flag as it was.
    m_isUsedByKeys
        |= event->reason() == Qt::TabFocusReason || event->reason() == Qt::BacktabFocusReason;
    QTreeView::focusInEvent(event);
}

void OutlineView::mousePressEvent(QMouseEvent* event)
{
    // The frame of the row that the keys had reached is wider than what Qt draws anew.
    if (std::exchange(m_isUsedByKeys, false))
        viewport()->update();
    m_isDoubleClick = false;
    m_pressedRow = QModelIndex();
    m_clickedRow = indexAt(event->position().toPoint());
    // Any other button would select the row, too.
    if (event->button() != Qt::LeftButton)
        return;

    m_pressPosition = event->position().toPoint();
    // Recorded before Qt reduces the selection to the pressed row. With a modifier held the list
    // stays empty, and a double click restores nothing.
    m_selectionAtPress.clear();
    if (event->modifiers() == Qt::NoModifier) {
        for (const auto& row : selectedRows())
            m_selectionAtPress.append(row);
    }
    // On an arrow, below the rows or on a row that can't be dragged, m_pressedRow stays invalid
    // and mouseMoveEvent() leaves the move to Qt.
    if (!isOnArrow(m_pressPosition) && m_clickedRow.flags() & Qt::ItemIsDragEnabled)
        m_pressedRow = m_clickedRow;
    QTreeView::mousePressEvent(event);
}

void OutlineView::mouseMoveEvent(QMouseEvent* event)
{
    if (!m_pressedRow.isValid() || !(event->buttons() & Qt::LeftButton)) {
        QTreeView::mouseMoveEvent(event);
        return;
    }
    // Qt doesn't see these moves, so it neither selects along the way nor begins a drag itself.
    // With a start distance of 10, going 6 across and 4 down is enough.
    const auto way = event->position().toPoint() - m_pressPosition;
    if (way.manhattanLength() >= QApplication::startDragDistance())
        startDrag(model()->supportedDragActions());
}

void OutlineView::mouseReleaseEvent(QMouseEvent* event)
{
    m_pressedRow = QModelIndex();
    // It would leave only the clicked row selected.
    if (!std::exchange(m_isDoubleClick, false) && event->button() == Qt::LeftButton)
        QTreeView::mouseReleaseEvent(event);
}

void OutlineView::mouseDoubleClickEvent(QMouseEvent* event)
{
    const auto position = event->position().toPoint();
    const auto row = indexAt(position);
    // Whatever isn't a double click on one row counts as a new press, also when another row has
    // come under the pointer since the first click.
    if (event->button() != Qt::LeftButton || !row.isValid() || isOnArrow(position)
        || row != m_clickedRow) {
        mousePressEvent(event);
        return;
    }
    m_isDoubleClick = true;
    // The first click has left only its own row selected. If A, B and C were selected before, a
    // double click on B selects all three again.
    if (m_selectionAtPress.size() > 1 && m_selectionAtPress.contains(row)) {
        QItemSelection selection;
        for (const auto& selected : m_selectionAtPress)
            selection.select(selected, selected);
        selectionModel()->select(selection, QItemSelectionModel::ClearAndSelect);
    }
    if (model()->hasChildren(row))
        setExpanded(row, !isExpanded(row));
    else
        Q_EMIT rowDoubleClicked(row);
}

void OutlineView::contextMenuEvent(QContextMenuEvent* event)
{
    if (event->reason() == QContextMenuEvent::Mouse) {
        m_clickedRow = indexAt(event->pos());
        Q_EMIT menuRequested(event->globalPos());
        return;
    }
    // The keys mean the current row. It is scrolled into view first, so that the menu opens beside
    // something visible; without a current row it opens at the top left.
    m_clickedRow = currentIndex();
    if (m_clickedRow.isValid())
        scrollTo(m_clickedRow);
    Q_EMIT menuRequested(viewport()->mapToGlobal(visualRect(m_clickedRow).bottomLeft()));
}

void OutlineView::drawRow(
    QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const
{
    QTreeView::drawRow(painter, option, index);
    // The arrow keys also come to rows that can't be selected.
    const bool isMarked
        = m_menu ? index == m_clickedRow : m_isUsedByKeys && hasFocus() && index == currentIndex();
    if (isMarked && !isSelected(index))
        ControlShapes::box(*painter, option.rect.adjusted(1, 1, -1, -1), Qt::NoBrush,
            QPen(SystemColor(SystemColor::Accent).color(), 2));
}

bool OutlineView::isOnArrow(const QPoint& position) const
{
    const auto row = indexAt(position);
    // The row's rectangle begins after the indentation, so all the space to its left counts as the
    // arrow.
    return row.isValid() && model()->hasChildren(row) && position.x() < visualRect(row).left();
}

QModelIndexList OutlineView::draggedRows() const
{
    if (!isSelected(m_pressedRow))
        return { m_pressedRow };
    auto rows = selectedRows();
    // The selection may hold rows that can't be dragged. They are missing from the number on the
    // picture, too.
    rows.removeIf([](const auto& row) { return !(row.flags() & Qt::ItemIsDragEnabled); });
    return rows;
}

QPixmap OutlineView::dragPicture(const QModelIndexList& rows) const
{
    // Room for the icon before the title and the number behind it.
    constexpr int roomAroundTitle = 64;
    const QFontMetrics metrics(Appearance::font());
    // A title of 100 pixels gives a picture of 164, unless the row itself is narrower.
    auto place = visualRect(m_pressedRow);
    place.setWidth(std::min(place.width(),
        metrics.horizontalAdvance(m_pressedRow.data().toString()) + roomAroundTitle));
    auto picture = viewport()->grab(place);
    if (rows.size() > 1)
        drawCount(picture, int(rows.size()));
    return picture;
}

void OutlineView::deselectBelow(const QModelIndex& closedRow)
{
    // Nobody expects a command to reach rows that can't be seen.
    QItemSelection hidden;
    for (const auto& row : selectedRows()) {
        if (isBelow(row, closedRow))
            hidden.select(row, row);
    }
    // NoUpdate moves the keys to the closed row without selecting it.
    if (isBelow(currentIndex(), closedRow))
        selectionModel()->setCurrentIndex(closedRow, QItemSelectionModel::NoUpdate);
    if (!hidden.isEmpty())
        selectionModel()->select(hidden, QItemSelectionModel::Deselect);
}
