#pragma once

#include "Common/Views/BaseView.h"
#include "Common/Views/EditCommand.h"
#include "Core/Data/MenuTemplateManager.h"
#include "Features/MenuEditor/ViewModels/MenuDesignerViewModel.h"
#include "Features/MenuEditor/ViewModels/MenuDisplayType.h"

#include <QSet>

class EmptyStateView;
class ExpandCollapseButton;
class MenuDesignerModel;
class MenuDesignerOutline;
class QKeyEvent;
class QMenu;
class QModelIndex;
class SearchField;

/// The menu that is being edited, as an outline: searched, arranged, switched on and off.
class MenuDesignerView : public BaseView, public EditCommandTarget {
    Q_OBJECT
public:
    explicit MenuDesignerView(MenuDisplayType menuType, Clock& clock = Clock::system());

    MenuDesignerViewModel& viewModel() { return m_viewModel; }
    const std::shared_ptr<MenuDataSource>& dataSource() const { return m_viewModel.dataSource(); }
    void setDataSource(std::shared_ptr<MenuDataSource> dataSource);

    /// Of the current row when several are selected.
    std::optional<MenuItem> selectedMenuItem() const;
    QList<MenuItem> selectedMenuItems() const;
    /// Does nothing when the item lies in a closed group.
    void selectAndReveal(const MenuItem& item);

    // What a change leads into view: MenuDesignerView+Changes.cpp
    /// For siblings that were added to the tree; the selection stays.
    void showAdded(const QList<MenuItem>& items);
    // For what is new or different by now. Before the tree is shown anew, or the selection would go
    // with rows that a search hides; and afterwards, which selects it.
    void uncoverChange(const QList<MenuItem>& itemsBefore);
    void showChange(const QList<MenuItem>& itemsBefore);

    // These show what the tree holds now. Selected rows stay selected, and the list stays in place.
    void reloadAndExpandAll();
    /// Leaves closed groups closed.
    void reloadRestoringExpansion();
    /// Draws the row from this record until the next reload.
    void reloadItem(const MenuItem& item);

    // These read the menu from the database first.
    /// Afterwards nothing is selected.
    void reloadDataSource();
    void reloadPreservingSelection();

    /// The search field gets the keys.
    void search();
    /// The list gets them.
    void takeKeys();

    std::optional<State> editCommandState(EditCommand command) const override;
    void performEditCommand(EditCommand command) override;

    // What the outline asks while it is used.
    std::optional<MenuItem> menuItem(const QModelIndex& row) const;
    /// False for a key that means nothing here.
    bool handleKey(const QKeyEvent& event);

    // Context menu and new items: MenuDesignerView+ContextMenu.cpp
    /// For the clicked row.
    std::unique_ptr<QMenu> makeContextMenu();
    /// A new item of this action type: at the end of the selected group, else after the selected
    /// item.
    void createMenuItem(const QString& actionType);

    // Drag and drop: MenuDesignerView+DragAndDrop.cpp
    // The lines are those of DragPayload. They land between the target's children, at the top level
    // without a target.
    /// The index that stands for the target's row itself.
    static constexpr int onTheRow = -1;
    /// What a drop would do; Qt::IgnoreAction when it is refused.
    Qt::DropAction validateDrop(
        const QStringList& lines, const std::optional<MenuItem>& target, int childIndex) const;
    /// False when nothing came of it.
    bool acceptDrop(
        const QStringList& lines, const std::optional<MenuItem>& target, int childIndex);
    /// Removes the items that were dragged out of the outline; false when there are none.
    bool removeDraggedOut(const QStringList& lines);

protected:
    void setupUI() override;
    void setupBindings() override;

private:
    enum class Groups { AllOpen, AsBefore };
    void reload(Groups groups, const QList<MenuItem>& placedItems = {});
    void restoreExpansion(const QModelIndex& parent);
    void updateEmptyState();

    static QList<qint64> idsOf(const QList<MenuItem>& items);
    QList<qint64> selectedIds() const;
    /// False when no row shows any of them; the selection is left alone then.
    bool select(const QList<qint64>& ids);
    /// The row that the arrow keys start from, and the one to take when it is removed.
    QList<qint64> keyboardIds() const;
    void takeKeyboardTo(const QList<qint64>& ids);
    void sendSelection();
    void removeSelection();
    /// False when the user is asked first.
    bool removeItems(const QList<MenuItem>& items);
    void enableSelection(bool isEnabled);

    MenuItem defaultMenuItem(const QString& actionType) const;
    /// With all selected ones when it is one of them.
    void remove(const MenuItem& item);
    void confirmReset(const MenuItem& item);

    /// Makes sure that siblings which an edit has placed can be seen, selects them and shows them
    /// to the inspector.
    void showPlaced(const QList<MenuItem>& items);
    /// Those that are new or different, or were moved.
    QList<MenuItem> changedItems(const QList<MenuItem>& itemsBefore) const;
    /// Ends a search that would hide them, and opens the groups around them at the next reload.
    void uncover(const QList<MenuItem>& items);
    void endSearch();

    /// Where a drop puts its rows.
    struct Landing {
        std::optional<MenuItem> parent;
        /// Among all children of the parent, those being moved not counted.
        int index;
    };
    Landing landing(const std::optional<MenuItem>& target, int childIndex,
        const QList<MenuItem>& movedItems = {}) const;
    /// What the outline shows below it, which a rename may have taken out of the search.
    QList<MenuItem> shownChildren(const std::optional<MenuItem>& parent) const;
    QList<MenuItem> draggedItems(const QStringList& lines) const;
    void moveItems(const QList<MenuItem>& items, const Landing& landing);
    /// By a row up or down: past its neighbour, into an open group, out of its own.
    void moveSelection(int step);
    /// To those who can't see where the current row has gone.
    void sayPlace() const;
    bool insertGroup(
        MenuGroup group, const MenuTemplateManager::Templates& templates, const Landing& landing);
    void insertTemplates(const MenuTemplateManager::Templates& templates, const Landing& landing);

    const MenuDisplayType m_menuType;
    Clock& m_clock;
    MenuDesignerViewModel m_viewModel;
    MenuDesignerModel* m_model;
    MenuDesignerOutline* m_outline;
    ExpandCollapseButton* m_expandButton;
    EmptyStateView* m_emptyState;
    SearchField* m_searchField;
    QPushButton* m_restoreDefaultsButton;
    QSet<qint64> m_expandedIds;
    bool m_isReloading = false;
    /// A removal or a reset has emptied the inspector.
    bool m_isInspectorEmptied = false;
};
