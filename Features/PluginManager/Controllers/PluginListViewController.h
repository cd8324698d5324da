#pragma once

#include "Common/Views/ViewController.h"
#include "Core/PluginHost/PluginListViewModel.h"

class EmptyStateView;
class PluginDropArea;
class PluginTableModel;
class PluginTableView;
class QMenu;
class QPushButton;
class SearchField;

/// The list of plugins with its search and its buttons.
class PluginListViewController : public ViewController {
    Q_OBJECT
public:
    explicit PluginListViewController(Clock& clock = Clock::system());

    PluginListViewModel& viewModel() { return m_viewModel; }
    PluginTableView& table() const { return *m_table; }
    /// Ends a search, which may hide it.
    void selectPlugin(const QString& id);
    /// The list gets the keys, without any row the search field.
    void takeFocus();

    /// The commands for the selected row.
    std::unique_ptr<QMenu> makeContextMenu();

protected:
    void viewDidLoad() override;

private:
    void setupUI();
    QWidget* makeStateView();
    QWidget* makeButtonBar();
    void setupBindings();
    void followControls();

    /// Asks first when a plugin with changed files is at work.
    void askToReload();
    void reload();
    void reloadTable();
    /// From their beginning, unless the selected one lies farther down.
    void showOtherRows();
    void showIcons();
    /// Answers whether it is listed.
    bool select(const PluginListViewModel::Item& item);
    void storeStateDidChange(const StoreLoadingState& state);
    void updateStateView();
    void showState(
        const QString& symbol, const QString& title, const QString& detail, bool canRetry = false);

    Clock& m_clock;
    PluginListViewModel m_viewModel;

    SearchField* m_searchField = nullptr;
    PluginDropArea* m_stack = nullptr;
    PluginTableView* m_table = nullptr;
    PluginTableModel* m_model = nullptr;
    EmptyStateView* m_state = nullptr;
    QPushButton* m_retryButton = nullptr;
    QPushButton* m_addButton = nullptr;
    QPushButton* m_removeButton = nullptr;
    QPushButton* m_checkUpdatesButton = nullptr;
    QPushButton* m_refreshButton = nullptr;
    bool m_isStoreSlow = false;
    bool m_isReloadAwaited = false;
    int m_storeStateChanges = 0;
    DisposeBag m_disposeBag;
};
