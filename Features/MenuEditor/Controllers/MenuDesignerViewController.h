#pragma once

#include "Common/Views/ViewController.h"
#include "Core/Data/MenuTemplateManager.h"
#include "Features/MenuEditor/ViewModels/MenuDesignerViewModel.h"
#include "Features/MenuEditor/ViewModels/MenuDisplayType.h"

class Label;
class MenuDesignerView;
class QPushButton;
class TintedBackgroundView;

/// The menu in the middle of its editor: places what comes from the library, tells of changes that
/// couldn't be stored, and warns while the menu is switched off.
class MenuDesignerViewController : public ViewController {
    Q_OBJECT
public:
    explicit MenuDesignerViewController(MenuDisplayType menuType, Clock& clock = Clock::system());

    // These three need the view and load it.
    MenuDesignerView& designerView();
    MenuDesignerViewModel& viewModel();
    const std::shared_ptr<MenuDataSource>& dataSource();

    /// Behind the selected item, or at the end of a selected submenu. The selection stays.
    void addTemplates(const MenuTemplateManager::Templates& templates);
    void selectMenuItem(qint64 id);

    // These read the menu from the database first.
    /// Keeps the selection and the open groups.
    void reloadDataSources();
    void reloadAndExpandAll();

protected:
    void viewDidLoad() override;

private:
    void setupUI();
    void setupDataSource();
    void updateDisabledHint();
    void showSaveFailure(const QString& actionName, const std::exception_ptr& error);

    const MenuDisplayType m_menuType;
    Clock& m_clock;
    MenuDesignerView* m_designerView = nullptr;
    TintedBackgroundView* m_hintBar = nullptr;
    Label* m_hintLabel = nullptr;
    QPushButton* m_hintButton = nullptr;
    bool m_showsSaveFailure = false;
    DisposeBag m_disposeBag;
};
