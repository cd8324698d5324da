#pragma once

#include "Features/MenuEditor/ViewModels/MenuDisplayType.h"
#include "Features/MenuEditor/ViewModels/PluginSubGroup.h"

#include <QAbstractItemModel>
#include <variant>

class MenuTemplateViewModel;

/// The rows of the template library: groups, plugins inside their group, and templates.
class MenuTemplateModel : public QAbstractItemModel {
    Q_OBJECT
public:
    using Template = std::shared_ptr<MenuTemplate>;
    /// What a row stands for; the first is that of an invalid index.
    using Record = std::variant<std::monostate, MenuGroup, PluginSubGroup, Template>;

    explicit MenuTemplateModel(QObject* parent = nullptr);
    ~MenuTemplateModel() override;

    /// Takes over what the library shows now, as far as it fits the menu.
    void reload(const MenuTemplateViewModel& library, MenuDisplayType menu);

    Record record(const QModelIndex& row) const;
    /// Null when the row is none.
    Template menuTemplate(const QModelIndex& row) const;

    QModelIndex index(int row, int column, const QModelIndex& parent = {}) const override;
    QModelIndex parent(const QModelIndex& row) const override;
    int rowCount(const QModelIndex& parent = {}) const override;
    int columnCount(const QModelIndex& = {}) const override { return 1; }
    /// Text, icon and height. The icon is loaded when it is asked for.
    QVariant data(const QModelIndex& row, int role) const override;
    Qt::ItemFlags flags(const QModelIndex& row) const override;

    QMimeData* mimeData(const QModelIndexList& rows) const override;
    QStringList mimeTypes() const override { return { "text/plain" }; }
    /// Nothing leaves the library, but some places take only what is moved.
    Qt::DropActions supportedDragActions() const override
    {
        return Qt::CopyAction | Qt::MoveAction;
    }

private:
    struct Row;
    const Row& rowAt(const QModelIndex& row) const;

    std::unique_ptr<Row> m_root;
};
