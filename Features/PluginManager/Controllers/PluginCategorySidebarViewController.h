#pragma once

#include "Common/Views/ViewController.h"
#include "Core/PluginHost/PluginListViewModel.h"

class QListWidget;

/// The categories of the plugin list, with the number of plugins in each.
class PluginCategorySidebarViewController : public ViewController {
    Q_OBJECT
public:
    explicit PluginCategorySidebarViewController(PluginListViewModel& viewModel);

    void selectCategory(PluginDisplayCategory category);

protected:
    QWidget* makeView() override;
    void viewDidLoad() override;

private:
    void showCounts();

    PluginListViewModel& m_viewModel;
    QListWidget* m_list = nullptr;
    DisposeBag m_disposeBag;
};
