#pragma once

#include "Common/Views/ViewController.h"
#include "Features/MenuEditor/ViewModels/InspectorContainerViewModel.h"

class EmptyInspectorView;

/// The pane that shows the form of the selected item.
class InspectorViewController : public ViewController {
    Q_OBJECT
public:
    explicit InspectorViewController(Clock& clock = Clock::system());

    InspectorContainerViewModel& viewModel() { return m_viewModel; }
    void showMenuItem(const std::optional<MenuItem>& item);
    /// Told while the pane shows no item.
    void showSelectedCount(int count);
    void commitPendingEdits() override;
    void editTitle();

    /// Where the user is typing: the field, by its number, and the place in its text.
    struct TypingPlace {
        qsizetype field;
        int position;
    };
    std::optional<TypingPlace> typingPlace() const;
    /// In a new form of the same item.
    void typeAt(const TypingPlace& place);
    /// All that was taken back in the field that has the keys.
    void redoTyping();

protected:
    void viewDidLoad() override;

private:
    void install(QWidget* inspector);
    void endEditing();
    QWidgetList textFields() const;
    /// Nothing while the user types elsewhere.
    QWidget* fieldInUse() const;

    InspectorContainerViewModel m_viewModel;
    EmptyInspectorView* m_emptyInspector = nullptr;
    QPointer<QWidget> m_currentInspector;
    DisposeBag m_disposeBag;
};
