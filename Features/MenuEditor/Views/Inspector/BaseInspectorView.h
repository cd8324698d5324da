#pragma once

#include "Features/MenuEditor/Views/Inspector/InspectorPage.h"

class IconView;
class QScrollArea;
class QStackedWidget;
class QTextEdit;
class SegmentedControl;

/// The form of a menu item: its tabs, and the rows that look the same for both menus.
class BaseInspectorView : public BaseView {
    Q_OBJECT
public:
    /// Lets the next keys replace the title.
    void editTitle();

    // What Undo and Redo leave in its place: BaseInspectorView+Typing.cpp
    /// What the text fields hold, and where the user is typing.
    struct Typing {
        QStringList texts;
        /// The number of the text field, and that among all controls; -1 when the user is
        /// elsewhere. Each form of an item has them in the same order.
        qsizetype field = -1;
        qsizetype control = -1;
        int position = 0;
        /// How far down its text and the page are.
        int scrolled = 0;
        int pageScrolled = 0;
        QPointer<QWidget> wayBackFromTitle = nullptr;
    };
    Typing typing() const;
    /// Shows the field that has another text since, also in a new form of the same item. The next
    /// letters go there when they went into a field before.
    void goOnTyping(const Typing& before);
    /// Has the field with the keys itself got another text?
    bool hasChangedSince(const Typing& before) const { return hasChanged(before.field, before); }
    /// Leads to the first row that looks different since.
    void showChangeSince(const MenuItem& before, const Typing& typingBefore);
    /// Has something been typed into the present field since its form was opened?
    bool isTyping() const;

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
    /// Though the user hasn't chosen its tab.
    void showPageOf(const QWidget& field);
    void showPage(int index);
    QScrollArea& shownPage() const;
    bool hasChanged(qsizetype field, const Typing& before) const;
    /// The one that had the keys, unless only another one has changed.
    qsizetype changedField(const Typing& before) const;
    void placeCursor(qsizetype field, const Typing& before) const;
    QLineEdit* makeTitleField();
    /// Escape gives an item that is being renamed its name back, as in file managers.
    void takeBackTitle();
    void leaveTitle();
    QCheckBox* makeEnabledSwitch(InspectorPage& page);
    void chooseTargetFolder();

    // The icon: BaseInspectorView+Icon.cpp
    QWidget* makeIconRow(InspectorPage& page);
    void showIconMenu();
    void chooseIcon(const QString& iconType);
    void importIconFile();
    /// In the background: its disk may be slow.
    void importIcon(const QString& file);
    void updateIconPreview();

    QLineEdit* makeInterpreterField(InspectorPage& page);
    QWidget* makeEnvironmentArea();
    QWidget* makeScriptArea();

    const std::shared_ptr<InspectorViewModel> m_viewModel;
    SegmentedControl* m_tabs;
    QStackedWidget* m_pages;
    QWidgetList m_textFields;
    /// All that can have the keys, text fields included.
    QWidgetList m_controls;
    QLineEdit* m_title = nullptr;
    /// Comes back when the title is left empty.
    QString m_titleBeforeTyping;
    QTextEdit* m_script = nullptr;
    /// Return leads back to the list, as after a new name in a file manager.
    QPointer<QWidget> m_wayBackFromTitle;
    IconView* m_iconPreview = nullptr;
    QPushButton* m_iconButton = nullptr;
};
