#pragma once

#include "Common/Views/ViewController.h"
#include "Features/MenuEditor/ViewModels/InspectorContainerViewModel.h"
#include "Features/MenuEditor/Views/Inspector/BaseInspectorView.h"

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

    // What the user is typing in the form, if there is one: see BaseInspectorView.
    using Typing = BaseInspectorView::Typing;
    Typing typing() const;
    void goOnTyping(const Typing& before);
    bool hasChangedSince(const Typing& before) const;
    void showChangeSince(const MenuItem& before, const Typing& typingBefore);
    bool isTyping() const;

protected:
    void viewDidLoad() override;

private:
    void install(BaseInspectorView* inspector);
    void endEditing();

    InspectorContainerViewModel m_viewModel;
    EmptyInspectorView* m_emptyInspector = nullptr;
    QPointer<BaseInspectorView> m_currentInspector;
    DisposeBag m_disposeBag;
};
