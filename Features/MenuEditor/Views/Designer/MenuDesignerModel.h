#pragma once

#include "Features/MenuEditor/ViewModels/MenuDesignerCellViewModel.h"

#include <QAbstractItemModel>
#include <QHash>

class MenuDataSource;

/// The rows of the designer. Each save loads the tree anew while Qt may ask for a row at any time:
/// so the model keeps the ids of its own last reload, and asks the tree for the records only.
class MenuDesignerModel : public QAbstractItemModel {
    Q_OBJECT
public:
    using QAbstractItemModel::QAbstractItemModel;

    void setDataSource(std::shared_ptr<MenuDataSource> dataSource);
    /// Takes over what the tree shows now.
    void reload();
    /// Draws this record in its row for as long as the stored one stays the same.
    void showRecord(const MenuItem& item);

    /// Invalid when no row shows the item.
    QModelIndex row(qint64 itemId) const;
    /// The stored item.
    std::optional<MenuItem> menuItem(const QModelIndex& row) const;

    QModelIndex index(int row, int column, const QModelIndex& parent = {}) const override;
    QModelIndex parent(const QModelIndex& row) const override;
    int rowCount(const QModelIndex& parent = {}) const override;
    int columnCount(const QModelIndex& = {}) const override { return 1; }
    QVariant data(const QModelIndex& row, int role) const override;

private:
    /// Stands for the top level; the database counts from 1.
    static constexpr qint64 root = 0;

    void add(const QList<MenuItem>& items, qint64 parentId);
    const MenuDesignerCellViewModel& cell(const MenuItem& item) const;

    struct Row {
        qint64 parentId;
        int position;
    };
    struct Preview {
        MenuItem stored;
        MenuItem shown;
    };

    std::shared_ptr<MenuDataSource> m_dataSource;
    QHash<qint64, Row> m_rows;
    QHash<qint64, QList<qint64>> m_children;
    QHash<qint64, Preview> m_previews;
    mutable QHash<qint64, MenuDesignerCellViewModel> m_cells;
};
