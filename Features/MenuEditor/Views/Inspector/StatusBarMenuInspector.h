#pragma once

#include "Features/MenuEditor/ViewModels/StatusBarMenuInspectorViewModel.h"
#include "Features/MenuEditor/Views/Inspector/BaseInspectorView.h"

class KeyboardShortcut;
class ShortcutRecorderField;

/// The form of an item of the status-bar menu. It shows one item for as long as it lives.
class StatusBarMenuInspector : public BaseInspectorView {
    Q_OBJECT
public:
    explicit StatusBarMenuInspector(
        std::shared_ptr<StatusBarMenuInspectorViewModel> viewModel, QWidget* parent = nullptr);

protected:
    void setupUI() override;

private:
    void addShortcutRows(InspectorPage& page);
    void storeShortcut(const std::optional<KeyboardShortcut>& shortcut);
    bool hidesAdministratorEntry(const std::optional<KeyboardShortcut>& shortcut) const;

    const std::shared_ptr<StatusBarMenuInspectorViewModel> m_viewModel;
    ShortcutRecorderField* m_recorder = nullptr;
};
