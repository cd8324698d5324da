#pragma once

#include "Common/Views/ViewController.h"
#include "Features/MenuEditor/Controllers/InspectorViewController.h"
#include "Features/MenuEditor/Controllers/MenuDesignerViewController.h"
#include "Features/MenuEditor/Controllers/MenuTemplateViewController.h"

class OnboardingGuide;
class PaneSplitter;
struct PluginChange;

/// The editor of one menu: the library on the left, the menu in the middle, the selected item's
/// form on the right. It leads what happens in one pane to the others.
class MenuEditorSplitViewController : public ViewController {
    Q_OBJECT
public:
    explicit MenuEditorSplitViewController(
        MenuDisplayType menuType, Clock& clock = Clock::system());
    ~MenuEditorSplitViewController() override;

    MenuTemplateViewController& templates() { return m_templates; }
    MenuDesignerViewController& designer() { return m_designer; }
    InspectorViewController& inspector() { return m_inspector; }

    void commitPendingEdits() override;
    std::optional<State> editCommandState(EditCommand command) const override;
    void performEditCommand(EditCommand command) override;

    /// For those outside of the window.
    void removeMenuItem(const MenuItem& item);
    /// Starts the tour, unless it is running.
    void showOnboardingIfNeeded(bool allowGetStarted);

protected:
    QWidget* makeView() override;
    void viewDidLoad() override;
    void viewWillAppear() override;
    void viewWillDisappear() override;

private:
    /// Else the first field gets the keys, though nobody has chosen it.
    void leaveFields();
    /// The same, when the keys are in the inspector.
    void leaveForm();
    /// In the library when that is in use, else in the menu.
    void search();
    void setupBindings();
    void followDesigner();
    void followInspector();
    void followTemplates();
    void followOutsideChanges();
    void reloadMenuTemplates();

    void addTemplatesIfAllowed(const MenuTemplateManager::Templates& templates);
    void refuse(const MenuTemplate& menuTemplate);
    void confirmRestoreDefaults();
    void restoreDefaults();
    void settingDidRestore();
    void pluginDidChange(const PluginChange& change);

    void show(const std::optional<MenuItem>& item);
    void clearInspector();

    const MenuDisplayType m_menuType;
    MenuTemplateViewController m_templates;
    MenuDesignerViewController m_designer;
    InspectorViewController m_inspector;
    std::shared_ptr<MenuDataSource> m_dataSource;
    /// The item that the inspector was last told to show.
    std::optional<qint64> m_shownItemId;

    QPointer<PaneSplitter> m_splitter;
    bool m_hasWidths = false;
    std::unique_ptr<OnboardingGuide> m_onboardingGuide;
    DisposeBag m_disposeBag;
};
