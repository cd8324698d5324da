#pragma once

#include "Features/MenuEditor/Views/Inspector/InspectorPage.h"

class IconView;
class QScrollArea;
class QStackedWidget;
class SegmentedControl;

/// The form of a menu item: its tabs, and the rows that look the same for both menus.
class BaseInspectorView : public BaseView {
    Q_OBJECT
public:
    /// Lets the next keys replace the title.
    void editTitle();
    /// Return leads back to the list, as after a new name in a file manager.
    QPointer<QWidget> wayBackFromTitle;
    /// In the same order in each form of an item.
    const QWidgetList& textFields() const { return m_textFields; }
    /// All that can have the keys, text fields included.
    const QWidgetList& controls() const { return m_controls; }
    /// Though the user hasn't chosen its tab.
    void showPageOf(const QWidget& field);
    QScrollArea& shownPage() const;

protected:
    BaseInspectorView(std::shared_ptr<InspectorViewModel> viewModel, QWidget* parent);

    /// An empty page with its tab.
    InspectorPage& addTab(const QString& title);
    /// When all tabs are there. Opens the one that the user chose last in any inspector, or the
    /// first where it is missing.
    void finishTabs();

    void addGeneralRows(InspectorPage& page);
    void addTargetFolderRows(InspectorPage& page);
    void addPluginRows(InspectorPage& page);
    /// After an import, which may have brought back a picture that was missing.
    void showImportedPicture(const QString& iconPath);

    // Script and execution: BaseInspectorView+Pages.cpp
    void addScriptPage(const QString& contentsHelp = {});
    InspectorPage& addExecutionPage();

private:
    void showRememberedTab();
    QWidget* makeTitleField();
    QCheckBox* makeEnabledSwitch(InspectorPage& page);
    void chooseTargetFolder();

    // The icon: BaseInspectorView+Icon.cpp
    QWidget* makeIconRow(InspectorPage& page);
    void showIconMenu();
    void chooseIcon(const QString& iconType);
    void importIconFile();
    void updateIconPreview();

    QLineEdit* makeInterpreterField(InspectorPage& page);
    QWidget* makeEnvironmentArea();
    QWidget* makeScriptArea();

    const std::shared_ptr<InspectorViewModel> m_viewModel;
    SegmentedControl* m_tabs;
    QStackedWidget* m_pages;
    QWidgetList m_textFields;
    QWidgetList m_controls;
    QLineEdit* m_title = nullptr;
    IconView* m_iconPreview = nullptr;
    QPushButton* m_iconButton = nullptr;
};
