#include "Features/MenuEditor/Views/Designer/MenuDesignerModel.h"

#include "Features/MenuEditor/ViewModels/MenuDataSource.h"

void MenuDesignerModel::setDataSource(std::shared_ptr<MenuDataSource> dataSource)
{
    m_dataSource = std::move(dataSource);
}

void MenuDesignerModel::reload()
{
    beginResetModel();
    m_rows.clear();
    m_children.clear();
    m_previews.clear();
    m_cells.clear();
    if (m_dataSource)
        add(m_dataSource->displayedTopLevelItems(), root);
    endResetModel();
}

void MenuDesignerModel::add(const QList<MenuItem>& items, qint64 parentId)
{
    for (const auto& item : items) {
        auto& siblings = m_children[parentId];
        m_rows.insert(*item.id, { parentId, int(siblings.size()) });
        siblings.append(*item.id);
        add(m_dataSource->displayedChildren(*item.id), *item.id);
    }
}

void MenuDesignerModel::showRecord(const MenuItem& item)
{
    const auto row = this->row(item.id.value_or(root));
    const auto stored = menuItem(row);
    if (!stored)
        return;
    m_previews.insert(*item.id, { *stored, item });
    m_cells.remove(*item.id);
    Q_EMIT dataChanged(row, row);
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
    return row.isValid() ? this->row(m_rows.value(row.internalId()).parentId) : QModelIndex();
}

int MenuDesignerModel::rowCount(const QModelIndex& parent) const
{
    return int(m_children.value(parent.isValid() ? parent.internalId() : root).size());
}

QVariant MenuDesignerModel::data(const QModelIndex& row, int role) const
{
    auto item = menuItem(row);
    if (!item)
        return {};
    if (const auto preview = m_previews.constFind(*item->id);
        preview != m_previews.constEnd() && preview->stored == *item)
        item = preview->shown;
    switch (role) {
    case Qt::DisplayRole: return cell(*item).title;
    case Qt::DecorationRole: return QVariant::fromValue(cell(*item).icon().value_or(QImage()));
    default: return {};
    }
}

const MenuDesignerCellViewModel& MenuDesignerModel::cell(const MenuItem& item) const
{
    auto cell = m_cells.find(*item.id);
    if (cell == m_cells.end())
        cell = m_cells.insert(*item.id, MenuDesignerCellViewModel(item, true, false));
    return *cell;
}
