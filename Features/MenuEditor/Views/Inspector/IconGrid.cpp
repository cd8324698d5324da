/*
 * Lays named icons out in a scrolling grid in which each section starts a new line. The list view
 * itself knows no sections, so the model is padded with nameless places up to the end of a line.
 * That padding fits one number of columns only, so a resize that changes the number fills the
 * model again and selects the same name once more. A delegate draws each cell and asks the image
 * provider for its picture while painting.
 */
#include "Features/MenuEditor/Views/Inspector/IconGrid.h"

#include "Platform/Desktop/Look/Appearance.h"
#include "Platform/Desktop/Look/ControlShapes.h"

#include <QKeyEvent>
#include <QPainter>
#include <QScrollBar>
#include <QStandardItemModel>
#include <QStyledItemDelegate>

namespace {

constexpr QSize cellSize(68, 84);
constexpr int spacing = 8;
constexpr QSize placeSize(cellSize.width() + spacing, cellSize.height() + spacing);
constexpr int margin = 4;

/// The icon's picture above its name.
class CellDelegate : public QStyledItemDelegate {
public:
    CellDelegate(IconGrid::ImageProvider imageProvider, QObject* parent)
        : QStyledItemDelegate(parent)
        , m_imageProvider(std::move(imageProvider))
    {
    }

    QSize sizeHint(const QStyleOptionViewItem&, const QModelIndex&) const override
    {
        return placeSize;
    }

    void paint(QPainter* painter, const QStyleOptionViewItem& option,
        const QModelIndex& index) const override
    {
        const auto name = index.data().toString();
        // A nameless place is padding, so it shows nothing, not even under the mouse.
        if (name.isEmpty())
            return;
        // The place is 76 by 92 and the cell 68 by 84, so centring leaves 4 free on each side.
        QRect cell(QPoint(), cellSize);
        cell.moveCenter(option.rect.center());
        // Light enough for pictures in their own colours.
        if (option.state & QStyle::State_Selected) {
            const SystemColor accent = SystemColor::Accent;
            ControlShapes::box(
                *painter, cell, accent.withAlpha(0.18).color(), QPen(accent.color(), 1.5), 4);
        } else if (option.state & QStyle::State_MouseOver) {
            ControlShapes::box(*painter, cell, ControlShapes::tint(option, 0.05), Qt::NoPen, 4);
        }

        // In a cell 68 wide, center() lies at 33. The picture thus begins at 18 and leaves 18 free
        // on either side of its 32.
        const QRect picture(cell.center().x() - 15, cell.top() + 6, 32, 32);
        m_imageProvider(name).paint(painter, picture);
        const auto text = cell.adjusted(2, 42, -2, -5);
        const auto font = Appearance::font(9);
        painter->setFont(font);
        painter->setPen(option.palette.color(QPalette::Text));
        painter->drawText(text, Qt::AlignHCenter | Qt::AlignTop,
            QFontMetrics(font).elidedText(name, Qt::ElideMiddle, text.width()));
    }

private:
    IconGrid::ImageProvider m_imageProvider;
};

}

IconGrid::IconGrid(ImageProvider imageProvider)
    : m_icons(new QStandardItemModel(this))
{
    setModel(m_icons);
    setItemDelegate(new CellDelegate(std::move(imageProvider), this));
    setViewMode(IconMode);
    setMovement(Static);
    setResizeMode(Adjust);
    setUniformItemSizes(true);
    // columnCount() divides by the width of these same places.
    setGridSize(placeSize);
    setSelectionRectVisible(false);
    // A bar that came and went would change the width of the viewport, and with it the number of
    // columns.
    setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOn);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setVerticalScrollMode(ScrollPerPixel);
    // Its frame is that of a field.
    viewport()->setAutoFillBackground(false);
    setViewportMargins(margin, margin, 0, margin);
}

void IconGrid::showSections(const QList<QStringList>& sections)
{
    m_sections = sections;
    fill();
    scrollToTop();
}

std::optional<QString> IconGrid::selectedIcon() const
{
    const auto selected = selectedIndexes();
    return selected.isEmpty() ? std::nullopt : std::optional(selected.first().data().toString());
}

// Row 0 is an icon whenever there is one, since padding only follows earlier icons. In an empty
// grid the index is invalid and nothing gets selected.
void IconGrid::selectFirst() { setCurrentIndex(m_icons->index(0, 0)); }

// At least 1, even in a very narrow view, since fill() takes a remainder by it. A viewport 470
// wide has 6 columns.
int IconGrid::columnCount() const { return std::max(1, viewport()->width() / placeSize.width()); }

void IconGrid::fill()
{
    m_columns = columnCount();
    m_icons->clear();
    // With 6 columns, a first section of 8 icons takes rows 0 to 7. Four empty places follow, and
    // the next section begins at row 12.
    for (const auto& section : m_sections) {
        // Empty places end the line of the section before. The arrow keys pass over them.
        while (m_icons->rowCount() % m_columns != 0) {
            auto* place = new QStandardItem;
            place->setFlags(Qt::NoItemFlags);
            m_icons->appendRow(place);
        }
        for (const auto& name : section) {
            auto* icon = new QStandardItem(name);
            icon->setEditable(false);
            icon->setToolTip(name);
            m_icons->appendRow(icon);
        }
    }
}

/// The first arrow key selects where the view stands, the next ones go on from there.
void IconGrid::keyPressEvent(QKeyEvent* event)
{
    const auto isArrow = event->key() >= Qt::Key_Left && event->key() <= Qt::Key_Down;
    // A current place need not be selected. Setting it again selects it, where the base class
    // would already move on to its neighbour.
    if (isArrow && currentIndex().isValid() && !selectedIcon())
        setCurrentIndex(currentIndex());
    else
        QListView::keyPressEvent(event);
}

void IconGrid::resizeEvent(QResizeEvent* event)
{
    if (columnCount() != m_columns) {
        // The name is kept rather than the index, because fill() deletes the items and may move
        // the icon to another row.
        const auto selected = selectedIcon();
        fill();
        const auto found = selected ? m_icons->findItems(*selected) : QList<QStandardItem*>();
        if (!found.isEmpty())
            setCurrentIndex(found.first()->index());
    }
    QListView::resizeEvent(event);
}
