#include "Features/PluginManager/Controllers/PluginTableView.h"

#include "Common/Views/MenuShortcut.h"
#include "Features/PluginManager/Controllers/PluginCellDelegate.h"
#include "Features/PluginManager/Controllers/PluginTableModel.h"
#include "Platform/Base/Localized.h"
#include "Platform/Desktop/Look/Appearance.h"

#include <QContextMenuEvent>
#include <QHeaderView>
#include <ranges>

namespace {

struct Widths {
    int column;
    int normal;
    int smallest;
    int largest;
};
constexpr std::array<Widths, 3> limits { {
    { PluginTableModel::Status, 70, 60, 160 },
    { PluginTableModel::Version, 100, 60, 140 },
    { PluginTableModel::Author, 72, 50, 200 },
} };
constexpr int iconWidth = 32;
constexpr int smallestName = 120;

}

PluginTableView::PluginTableView()
{
    setModel(new PluginTableModel(this));
    setItemDelegate(new PluginCellDelegate(this));
    setFrameShape(NoFrame);
    setRootIsDecorated(false);
    setIndentation(0);
    setUniformRowHeights(true);
    setAlternatingRowColors(true);
    setAllColumnsShowFocus(true);
    setSelectionMode(SingleSelection);
    setEditTriggers(NoEditTriggers);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setTabKeyNavigation(false);
    setAccessibleName(localized("插件列表"));
    addMenuShortcut(*this);
    setupHeader();
}

void PluginTableView::setupHeader()
{
    auto& columns = *header();
    columns.setSectionsMovable(false);
    columns.setStretchLastSection(false);
    columns.setMinimumSectionSize(iconWidth);
    columns.setDefaultAlignment(Qt::AlignLeft | Qt::AlignVCenter);
    columns.setSectionResizeMode(PluginTableModel::Icon, QHeaderView::Fixed);
    columns.resizeSection(PluginTableModel::Icon, iconWidth);
    columns.setSectionResizeMode(PluginTableModel::Name, QHeaderView::Stretch);

    constexpr int besideText = 23;
    const auto statusWidth
        = besideText + PluginTableModel::widestStatus(QFontMetrics(Appearance::font(11)));
    for (const auto& width : limits)
        columns.resizeSection(width.column,
            width.column == PluginTableModel::Status ? std::max(width.normal, statusWidth)
                                                     : width.normal);
    connect(&columns, &QHeaderView::sectionResized, this, &PluginTableView::limit);
}

void PluginTableView::limit(int column)
{
    for (const auto& width : limits) {
        const auto size = header()->sectionSize(column);
        const auto allowed = std::clamp(size, width.smallest, width.largest);
        if (width.column == column && size != allowed)
            header()->resizeSection(column, allowed);
    }
    makeRoomForNames();
}

void PluginTableView::makeRoomForNames()
{
    // Its width isn't the real one before.
    if (!isVisible())
        return;
    auto missing = iconWidth + smallestName - viewport()->width();
    for (const auto& width : limits)
        missing += header()->sectionSize(width.column);
    for (const auto& width : limits | std::views::reverse) {
        const auto size = header()->sectionSize(width.column);
        const auto rest = std::clamp(size - missing, width.smallest, size);
        header()->resizeSection(width.column, rest);
        missing -= size - rest;
    }
}

void PluginTableView::resizeEvent(QResizeEvent* event)
{
    QTreeView::resizeEvent(event);
    makeRoomForNames();
}

void PluginTableView::keyPressEvent(QKeyEvent* event)
{
    const bool isStep = event->key() == Qt::Key_Down || event->key() == Qt::Key_Up
        || event->key() == Qt::Key_Home;
    // A table that gets the keys makes its first row the current one without selecting it, and the
    // first step would leave it out.
    if (isStep && currentIndex().isValid() && !selectionModel()->hasSelection())
        setCurrentIndex(currentIndex());
    else
        QTreeView::keyPressEvent(event);
}

void PluginTableView::contextMenuEvent(QContextMenuEvent* event)
{
    const bool isFromKeyboard = event->reason() == QContextMenuEvent::Keyboard;
    const auto row = isFromKeyboard ? currentIndex() : indexAt(event->pos());
    if (!row.isValid())
        return;
    setCurrentIndex(row);
    Q_EMIT menuRequested(isFromKeyboard
            ? viewport()->mapToGlobal(visualRect(row.siblingAtColumn(1)).center())
            : event->globalPos());
}
