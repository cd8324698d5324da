#pragma once

#include "Features/MenuEditor/ViewModels/MenuInspectorViewModel.h"
#include "Features/MenuEditor/Views/Inspector/BaseInspectorView.h"

/// The form of an item of the file manager's menu. It shows one item for as long as it lives.
class MenuInspector : public BaseInspectorView {
    Q_OBJECT
public:
    explicit MenuInspector(
        std::shared_ptr<MenuInspectorViewModel> viewModel, QWidget* parent = nullptr);

protected:
    void setupUI() override;

private:
    void addDisplayPage();

    // New files and other applications: MenuInspector+Actions.cpp
    void addTemplateRows(InspectorPage& page);
    ChoiceBox* makeTemplateBox();
    void addOpenWithRows(InspectorPage& page);
    void chooseApplication();
    void openWith(const QString& desktopFile);
    void addActionSwitch(InspectorPage& page);

    const std::shared_ptr<MenuInspectorViewModel> m_viewModel;
};
