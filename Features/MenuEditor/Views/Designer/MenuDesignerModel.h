#pragma once

#include "Features/MenuEditor/ViewModels/MenuDesignerCellViewModel.h"
#include "Features/MenuEditor/ViewModels/MenuDisplayType.h"

#include <QAbstractItemModel>
#include <QHash>

class MenuDataSource;

/// The rows of the designer. Each save loads the tree anew while Qt may ask for a row at any time:
/// so the model keeps the ids of its own last reload, and asks the tree for the records only.
class MenuDesignerModel : public QAbstractItemModel {
    Q_OBJECT
public:
    explicit MenuDesignerModel(MenuDisplayType menuType, QObject* parent = nullptr);

    void setDataSource(std::shared_ptr<MenuDataSource> dataSource);
    /// Takes over what the tree shows now.
    void reload();
    /// Draws the row from this record until the next reload, and all that lies in it anew.
    void showRecord(const MenuItem& item);

    /// Invalid when no row shows the item. The id of an item is also that of its index.
    QModelIndex row(qint64 itemId) const;
    /// The stored item.
    std::optional<MenuItem> menuItem(const QModelIndex& row) const;

    QModelIndex index(int row, int column, const QModelIndex& parent = {}) const override;
    QModelIndex parent(const QModelIndex& row) const override;
    int rowCount(const QModelIndex& parent = {}) const override;
    int columnCount(const QModelIndex& = {}) const override { return 1; }
    QVariant data(const QModelIndex& row, int role) const override;
    Qt::ItemFlags flags(const QModelIndex& row) const override;

    QMimeData* mimeData(const QModelIndexList& rows) const override;
    QStringList mimeTypes() const override { return { "text/plain" }; }
    /// Other applications may take the ids as text, and must not move anything.
    Qt::DropActions supportedDragActions() const override
    {
        return Qt::CopyAction | Qt::MoveAction;
    }

private:
    /// Stands for the top level; the database counts from 1.
    static constexpr qint64 root = 0;

    void add(const QList<MenuItem>& items, qint64 parentId, int level = 1);
    const MenuDesignerCellViewModel& cell(const MenuItem& item) const;
    MenuDesignerCellViewModel makeCell(const MenuItem& item) const;
    void redrawBelow(const QModelIndex& parent);

    struct Row {
        qint64 parentId;
        int position;
    };

    const MenuDisplayType m_menuType;
    std::shared_ptr<MenuDataSource> m_dataSource;
    QHash<qint64, Row> m_rows;
    QHash<qint64, QList<qint64>> m_children;
    /// Made when a row is first painted: each may ask the database for the item's plugin.
    mutable QHash<qint64, MenuDesignerCellViewModel> m_cells;
};
