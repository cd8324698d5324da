#include "Features/PluginManager/Controllers/PluginTableView.h"

#include "Common/Views/MenuShortcut.h"
#include "Features/PluginManager/Controllers/PluginCellDelegate.h"
#include "Features/PluginManager/Controllers/PluginTableModel.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Session/UserDefaults.h"
#include "Platform/Desktop/Look/Appearance.h"

#include <numeric>
#include <QContextMenuEvent>
#include <QHeaderView>
#include <QScopedValueRollback>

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
const auto widthsKey = QStringLiteral("PluginTableView");
/// Kept for a column that the user has left alone: another language may need more.
constexpr int usual = 0;

std::array<int, 3> usualWidths()
{
    constexpr int besideText = 23;
    const auto statusWidth
        = besideText + PluginTableModel::widestStatus(QFontMetrics(Appearance::font(11)));
    std::array<int, 3> widths;
    std::ranges::transform(limits, widths.begin(), &Widths::normal);
    widths.front() = std::max(widths.front(), statusWidth);
    return widths;
}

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

PluginTableView::~PluginTableView()
{
    if (!m_isNewChoice)
        return;
    Value::List widths;
    std::ranges::transform(m_chosen, usualWidths(), std::back_inserter(widths),
        [](int chosen, int width) { return chosen == width ? usual : chosen; });
    UserDefaults::standard().setValue(widthsKey, widths);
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

    restoreWidths();
    makeRoomForNames();
    connect(&columns, &QHeaderView::sectionResized, this,
        [this](int column, int, int width) { noteWidth(column, width); });
}

void PluginTableView::restoreWidths()
{
    m_chosen = usualWidths();
    const auto saved = UserDefaults::standard().value(widthsKey);
    const auto list = saved ? saved->list() : std::nullopt;
    if (!list || list->size() != qsizetype(limits.size()))
        return;
    for (size_t place = 0; place < limits.size(); ++place) {
        const auto width = int(list->at(place).integer().value_or(usual));
        if (width != usual)
            m_chosen[place] = std::max(width, limits[place].smallest);
    }
}

void PluginTableView::noteWidth(int column, int width)
{
    const auto limit = std::ranges::find(limits, column, &Widths::column);
    if (m_isMakingRoom || limit == limits.end())
        return;
    m_chosen[size_t(limit - limits.begin())] = std::clamp(width, limit->smallest, limit->largest);
    m_isNewChoice = true;
    makeRoomForNames();
}

void PluginTableView::makeRoomForNames()
{
    const QScopedValueRollback makingRoom(m_isMakingRoom, true);
    // Its width isn't the real one before.
    const auto room = isVisible() ? viewport()->width() : QWIDGETSIZE_MAX;
    auto missing = iconWidth + smallestName + std::reduce(m_chosen.begin(), m_chosen.end()) - room;
    for (auto place = limits.size(); place-- > 0;) {
        const auto chosen = m_chosen[place];
        const auto width = std::clamp(chosen - missing, limits[place].smallest, chosen);
        header()->resizeSection(limits[place].column, width);
        missing -= chosen - width;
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
