/*
 * Feeds Qt's view from a snapshot of ids. reload() walks the data source and fills two maps: from
 * an item to its parent and position, and from a parent to its ordered children. index(), parent()
 * and rowCount() answer from these alone, while data() fetches the record by its id and turns it
 * into a cell, which is kept until a reload or a redraw drops it. After setDataSource() the old
 * rows stay until reload() is called.
 */
#include "Features/MenuEditor/Views/Designer/MenuDesignerModel.h"

#include "Features/MenuEditor/ViewModels/MenuDataSource.h"
#include "Features/MenuEditor/Views/Designer/MenuDesignerCell.h"
#include "Features/MenuEditor/Views/DragPayload.h"
#include "Platform/Base/Localized.h"

#include <QMimeData>

namespace {

constexpr int rowHeight = 28;

}

MenuDesignerModel::MenuDesignerModel(MenuDisplayType menuType, QObject* parent)
    : QAbstractItemModel(parent)
    , m_menuType(menuType)
{
}

void MenuDesignerModel::setDataSource(std::shared_ptr<MenuDataSource> dataSource)
{
    m_dataSource = std::move(dataSource);
}

void MenuDesignerModel::reload()
{
    beginResetModel();
    m_rows.clear();
    m_children.clear();
    m_cells.clear();
    if (m_dataSource)
        add(m_dataSource->displayedTopLevelItems(), root);
    endResetModel();
}

// Goes depth first. The position of an item is the number of siblings entered before it, so the
// third child gets 2.
void MenuDesignerModel::add(const QList<MenuItem>& items, qint64 parentId, int level)
{
    QList<qint64> ids;
    for (const auto& item : items) {
        m_rows.insert(*item.id, { parentId, int(ids.size()) });
        ids.append(*item.id);
        // An empty group gets an empty list, which is how flags() tells it from a plain item. A
        // group on the deepest level gets none, and counts as a plain row.
        if (item.isSubmenu() && level < MenuTree::mostLevels)
            add(m_dataSource->displayedChildren(*item.id), *item.id, level + 1);
    }
    m_children.insert(parentId, ids);
}

void MenuDesignerModel::showRecord(const MenuItem& item)
{
    const auto row = this->row(item.id.value_or(root));
    if (!row.isValid())
        return;
    // An item without an id was looked up as root, which is no row, so here the id is known to be
    // there.
    m_cells.insert(*item.id, makeCell(item));
    Q_EMIT dataChanged(row, row);
    redrawBelow(row);
}

void MenuDesignerModel::redrawBelow(const QModelIndex& parent)
{
    const auto count = rowCount(parent);
    if (count == 0)
        return;
    for (int position = 0; position < count; ++position) {
        const auto row = index(position, 0, parent);
        // A cell depends on whether the groups above it are enabled, so it must go before
        // dataChanged makes the view ask again.
        m_cells.remove(row.internalId());
        redrawBelow(row);
    }
    Q_EMIT dataChanged(index(0, 0, parent), index(count - 1, 0, parent));
}

QModelIndex MenuDesignerModel::row(qint64 itemId) const
{
    const auto row = m_rows.constFind(itemId);
    return row == m_rows.constEnd() ? QModelIndex() : createIndex(row->position, 0, itemId);
}

std::optional<MenuItem> MenuDesignerModel::menuItem(const QModelIndex& row) const
{
    return m_dataSource && row.isValid() ? m_dataSource->menuItem(row.internalId()) : std::nullopt;
}

QModelIndex MenuDesignerModel::index(int row, int column, const QModelIndex& parent) const
{
    const auto siblings = m_children.value(parent.isValid() ? parent.internalId() : root);
    return column == 0 && row >= 0 && row < siblings.size() ? createIndex(row, 0, siblings[row])
                                                            : QModelIndex();
}

QModelIndex MenuDesignerModel::parent(const QModelIndex& row) const
{
    // The parent of a top-level item is root, which has no entry in m_rows: the lookup then gives
    // the invalid index that Qt expects there.
    return row.isValid() ? this->row(m_rows.value(row.internalId()).parentId) : QModelIndex();
}

int MenuDesignerModel::rowCount(const QModelIndex& parent) const
{
    return int(m_children.value(parent.isValid() ? parent.internalId() : root).size());
}

QVariant MenuDesignerModel::data(const QModelIndex& row, int role) const
{
    if (role == Qt::SizeHintRole)
        return QSize(0, rowHeight);
    const auto isAboutItem = role == Qt::DisplayRole || role == Qt::AccessibleDescriptionRole
        || role == OutlineCell::role;
    // Other roles are asked for often and end here, without a lookup in the data source.
    const auto item = isAboutItem ? menuItem(row) : std::nullopt;
    if (!item)
        return {};
    switch (role) {
    case Qt::DisplayRole: return cell(*item).title;
    case Qt::AccessibleDescriptionRole:
        return cell(*item).isEnabled ? QVariant() : QVariant(localized("已禁用"));
    default: return QVariant::fromValue(outlineCell(cell(*item)));
    }
}

const MenuDesignerCellViewModel& MenuDesignerModel::cell(const MenuItem& item) const
{
    // The result refers into the hash, where a later insert may move the entries: use it at once
    // and don't keep it.
    auto cell = m_cells.constFind(*item.id);
    if (cell == m_cells.constEnd())
        cell = m_cells.insert(*item.id, makeCell(item));
    return *cell;
}

MenuDesignerCellViewModel MenuDesignerModel::makeCell(const MenuItem& item) const
{
    // Climbs to the nearest disabled group or past the top. If A is disabled and holds the enabled
    // B, an item in B stops at A and passes false.
    auto parent = m_dataSource->parent(item);
    while (parent && parent->enabled)
        parent = m_dataSource->parent(*parent);
    return { item, !parent, false };
}

Qt::ItemFlags MenuDesignerModel::flags(const QModelIndex& row) const
{
    if (!row.isValid())
        return Qt::NoItemFlags;
    auto flags = Qt::ItemIsEnabled | Qt::ItemIsSelectable | Qt::ItemIsDragEnabled;
    // Or a screen reader would call every item an open group.
    flags.setFlag(Qt::ItemNeverHasChildren, !m_children.contains(row.internalId()));
    return flags;
}

QMimeData* MenuDesignerModel::mimeData(const QModelIndexList& rows) const
{
    QStringList lines;
    for (const auto& row : rows)
        lines.append(DragPayload::ofItem(row.internalId(), m_menuType));
    return DragPayload::mimeData(lines);
}
