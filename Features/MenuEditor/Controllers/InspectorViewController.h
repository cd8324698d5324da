#pragma once

#include "Common/Views/ViewController.h"
#include "Features/MenuEditor/ViewModels/InspectorContainerViewModel.h"

class BaseInspectorView;
class EmptyInspectorView;

/// The pane that shows the form of the selected item.
class InspectorViewController : public ViewController {
    Q_OBJECT
public:
    explicit InspectorViewController(Clock& clock = Clock::system());

    InspectorContainerViewModel& viewModel() { return m_viewModel; }
    const InspectorContainerViewModel& viewModel() const { return m_viewModel; }
    void showMenuItem(const std::optional<MenuItem>& item);
    /// Told while the pane shows no item.
    void showSelectedCount(int count);
    void commitPendingEdits() override;
    void editTitle();

    /// What the text fields hold, and where the user is typing.
    struct Typing {
        QStringList texts;
        /// The number of the text field, and that among all controls; -1 when the user is
        /// elsewhere.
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
    /// Has the field itself changed its text?
    bool hasChangedSince(const Typing& before) const;
    /// Has something been typed into the present field since its form was opened?
    bool isTyping() const;

protected:
    void viewDidLoad() override;

private:
    void install(BaseInspectorView* inspector);
    void endEditing();
    QWidgetList textFields() const;
    /// Nothing while the user types elsewhere.
    QWidget* fieldInUse() const;

    InspectorContainerViewModel m_viewModel;
    EmptyInspectorView* m_emptyInspector = nullptr;
    QPointer<BaseInspectorView> m_currentInspector;
    DisposeBag m_disposeBag;
};
