#pragma once

#include "Common/Views/ViewController.h"

#include <array>
#include <memory>

class MenuItem;
class QStackedWidget;

/// The three tabs of the main window. The toolbar switches them.
class MainTabViewController : public ViewController {
    Q_OBJECT
public:
    enum Tab { ContextMenu, StatusBarMenu, PluginManager };

    MainTabViewController();

    Tab selectedTab() const { return m_selectedTab; }
    void selectTab(Tab tab);
    /// Gives the tab other contents.
    void setController(Tab tab, std::unique_ptr<ViewController> controller);
    ViewController& selectedController() const { return *m_controllers[m_selectedTab]; }

    /// Through the editor of its menu, whether or not that has been opened.
    void removeMenuItem(const MenuItem& item);

    void commitPendingEdits() override;
    /// A tab holds changes that couldn't be stored.
    bool hasUnsavedEdits() const;
    std::optional<State> editCommandState(EditCommand command) const override;
    void performEditCommand(EditCommand command) override;

protected:
    QWidget* makeView() override;
    void viewDidLoad() override;

private:
    std::array<std::unique_ptr<ViewController>, 3> m_controllers;
    Tab m_selectedTab = ContextMenu;
    QPointer<QStackedWidget> m_stack;
};
