#pragma once

#include "Core/PluginHost/PluginListViewModel.h"

#include <QAbstractTableModel>
#include <QFont>

/// How a cell of the plugin list looks.
struct PluginCell {
    static constexpr int role = Qt::UserRole;

    struct Text {
        QString text = {};
        SystemColor color = SystemColor::Label;
        double size = 13;
        QFont::Weight weight = QFont::Normal;
    };
    /// Before the title.
    Text symbol {};
    Text title {};
    /// Behind the title or below it.
    Text detail {};
    bool isStacked = false;
};

/// The rows of the plugin list: texts, looks and tool tips.
class PluginTableModel : public QAbstractTableModel {
    Q_OBJECT
public:
    enum Column { Icon, Name, Status, Version, Author, ColumnCount };

    using QAbstractTableModel::QAbstractTableModel;

    void setItems(const PluginListViewModel::Items& items);
    const PluginListViewModel::Items& items() const { return m_items; }
    /// The row itself, else the first one of the same plugin; −1 without any.
    int rowOf(const PluginListViewModel::Item& item) const;

    int rowCount(const QModelIndex& parent = {}) const override;
    int columnCount(const QModelIndex& parent = {}) const override;
    QVariant headerData(int section, Qt::Orientation orientation, int role) const override;
    /// The display text of a cell is all that it says.
    QVariant data(const QModelIndex& index, int role) const override;

    static PluginCell cell(const PluginDisplayItem& item, int column);
    /// What the widest text of the status column takes.
    static int widestStatus(const QFontMetrics& metrics);

private:
    PluginListViewModel::Items m_items;
};
