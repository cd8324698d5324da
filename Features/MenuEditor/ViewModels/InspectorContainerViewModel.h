#pragma once

#include "Features/MenuEditor/ViewModels/MenuInspectorViewModel.h"
#include "Features/MenuEditor/ViewModels/StatusBarMenuInspectorViewModel.h"
#include "Platform/Desktop/Input/ComposedWord.h"

#include <variant>

/// Decides which form the inspector pane shows, and passes on what that form reports.
class InspectorContainerViewModel {
public:
    /// The first stands for the placeholder.
    using InspectorType = std::variant<std::monostate, std::shared_ptr<MenuInspectorViewModel>,
        std::shared_ptr<StatusBarMenuInspectorViewModel>>;

    explicit InspectorContainerViewModel(Clock& clock = Clock::system());

    /// The tree that the forms are stored in. Without it they can only be looked at.
    void setDataSource(std::weak_ptr<MenuDataSource> dataSource);

    /// Saves the present form and makes a new one, also for the same item.
    void showMenuItem(const std::optional<MenuItem>& item);
    /// Saves the present form, and tries again to save those that were left unsaved.
    void flushPendingEdits();
    /// Some changes couldn't be stored, in the present form or in one that was left.
    bool hasUnsavedEdits() const;
    /// Would a new form tell the same of the plugin?
    bool isPluginUnchanged() const;
    /// Shows the placeholder; unsaved edits are lost.
    void clearInspector();

    const RxState<InspectorType>& inspectorToShow() const { return m_inspector; }
    /// Each item that a form has stored.
    const Subject<MenuItem> menuItemChanged;
    /// An item as the form has it, while it is being edited.
    const Subject<MenuItem> menuItemPreview;
    /// The id of the plugin that the user wants to manage.
    const Subject<QString> showPluginInManager;

private:
    std::shared_ptr<InspectorViewModel> currentForm() const;
    template <class Form> void show(const MenuItem& item);
    void follow(InspectorViewModel& form);
    void closeForm();

    Clock& m_clock;
    const ComposedWord m_composedWord;
    std::weak_ptr<MenuDataSource> m_dataSource;
    RxState<InspectorType> m_inspector;
    /// Forms that were left while their changes couldn't be stored, by the item's id.
    QHash<qint64, std::shared_ptr<InspectorViewModel>> m_refusedForms;
    /// What binds the present form to this object.
    DisposeBag m_formBag;
};
