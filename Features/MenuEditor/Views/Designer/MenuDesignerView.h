#pragma once

#include "Common/Views/BaseView.h"
#include "Features/MenuEditor/ViewModels/MenuDesignerViewModel.h"
#include "Features/MenuEditor/Views/MenuDisplayType.h"

#include <QSet>

class MenuDesignerModel;
class OutlineView;

/// The menu that is being edited, as an outline.
class MenuDesignerView : public BaseView {
    Q_OBJECT
public:
    explicit MenuDesignerView(MenuDisplayType menuType, QWidget* parent = nullptr);

    MenuDesignerViewModel& viewModel() { return m_viewModel; }
    const std::shared_ptr<MenuDataSource>& dataSource() const { return m_viewModel.dataSource(); }
    void setDataSource(std::shared_ptr<MenuDataSource> dataSource);

    /// Of the current row.
    std::optional<MenuItem> selectedMenuItem() const;
    QList<MenuItem> selectedMenuItems() const;
    /// Does nothing when the item lies in a closed group.
    void selectAndReveal(const MenuItem& item);

    // These show what the tree holds now.
    void reloadAndExpandAll();
    /// Leaves closed groups closed.
    void reloadRestoringExpansion();
    /// Draws one row from this record until the stored one changes.
    void reloadItem(const MenuItem& item);

    // These read the menu from the database first.
    void reloadDataSource();
    /// Keeps the selection, the open groups and the place that is in view.
    void reloadPreservingSelection();

protected:
    void setupUI() override;
    void setupBindings() override;
    void keyPressEvent(QKeyEvent* event) override;

private:
    void restoreExpansion();

    const MenuDisplayType m_menuType;
    MenuDesignerViewModel m_viewModel;
    MenuDesignerModel* m_model;
    OutlineView* m_outline;
    QLineEdit* m_searchField;
    QPushButton* m_restoreDefaultsButton;
    QSet<qint64> m_expandedIds;
};
