#pragma once

#include "Common/Views/ViewController.h"
#include "Features/MenuEditor/ViewModels/MenuDisplayType.h"
#include "Features/MenuEditor/ViewModels/MenuTemplateViewModel.h"

class ExpandCollapseButton;
class Label;
class MenuTemplateModel;
class OutlineView;
class QMenu;
class QPushButton;
class SearchField;

/// The template library beside a menu: searches it and puts its entries into the menu.
class MenuTemplateViewController : public ViewController {
    Q_OBJECT
public:
    explicit MenuTemplateViewController(Clock& clock = Clock::system());

    MenuTemplateViewModel& viewModel() { return m_viewModel; }
    void loadTemplates(const MenuTemplateManager::Templates& templates);
    /// Only what fits this menu is shown.
    void setMenuType(MenuDisplayType menuType);

    /// The search field gets the keys.
    void search();

    /// The commands for the clicked row.
    std::unique_ptr<QMenu> makeContextMenu();

protected:
    void viewDidLoad() override;

private:
    void setupUI();
    void setupBindings();
    void reloadAndExpandAll();
    void updateEmptyState();

    void addPluginSettings(QMenu& menu, const QString& pluginId);
    /// What a command on the clicked row is about: all selected ones when it is one of them.
    MenuTemplateManager::Templates targets() const;
    MenuTemplateManager::Templates selectedTemplates() const;
    void confirmDeletion(const std::shared_ptr<MenuTemplate>& menuTemplate);
    void remove(const MenuTemplate& menuTemplate);

    Clock& m_clock;
    MenuTemplateViewModel m_viewModel;
    MenuDisplayType m_menuType = MenuDisplayType::ContextMenu;

    MenuTemplateModel* m_model = nullptr;
    SearchField* m_searchField = nullptr;
    OutlineView* m_outline = nullptr;
    Label* m_emptyStateLabel = nullptr;
    ExpandCollapseButton* m_expandButton = nullptr;
    QPushButton* m_refreshButton = nullptr;
    DisposeBag m_disposeBag;
};
