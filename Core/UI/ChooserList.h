#pragma once

#include "Platform/Base/Values/Value.h"

#include <QAbstractListModel>
#include <QIcon>

/// The items of a chooser that fit the search. Fast also with 100,000 of them, which a proxy model
/// would take out one by one.
class ChooserList : public QAbstractListModel {
public:
    enum Role { SubTextRole = Qt::UserRole };

    ChooserList(const Value::List& items, QObject* parent);

    void search(const QString& query);
    /// The place of a row among all items.
    int position(int row) const { return m_positions[row]; }

    int rowCount(const QModelIndex& parent = {}) const override;
    QVariant data(const QModelIndex& index, int role) const override;

private:
    struct Item {
        QString text;
        QString subText;
        QString icon;
        QString searched;
    };
    QIcon icon(const QString& name) const;

    QList<Item> m_items;
    QList<int> m_positions;
    mutable QHash<QString, QIcon> m_icons;
};
