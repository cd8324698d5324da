#pragma once

#include "Common/Views/ViewController.h"

#include <memory>
#include <vector>

class PreferencesPane;
class QMainWindow;
class QStackedWidget;
class TabToolBar;

/// The panes of the settings, one at a time. The window follows the height of each.
class PreferencesViewController : public ViewController {
    Q_OBJECT
public:
    enum TabIdentifier { General, Advanced, Permissions, Data, Diagnostics, About };

    /// Puts its tabs into the window's toolbar.
    explicit PreferencesViewController(QMainWindow& window);
    ~PreferencesViewController() override;

    void switchToTab(TabIdentifier tab);
    void commitPendingEdits() override;

    bool eventFilter(QObject* watched, QEvent* event) override;

protected:
    QWidget* makeView() override;
    void viewDidLoad() override;

private:
    void addPane(
        const QString& symbol, const QString& title, std::unique_ptr<PreferencesPane> pane);
    PreferencesPane& currentPane() const;
    void fitWindow();

    QMainWindow& m_window;
    TabToolBar* m_toolBar;
    QStackedWidget* m_stack = nullptr;
    std::vector<std::unique_ptr<PreferencesPane>> m_panes;
    /// That of the pane for which the window has its size.
    int m_paneHeight = 0;
};
