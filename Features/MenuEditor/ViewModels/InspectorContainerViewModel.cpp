/*
 * Keeps the form for the selected item and passes its reports on to those who subscribe here.
 * showMenuItem() saves and closes the old form, reads the item afresh and builds the form that
 * suits its location. While a form is open, its data feeds two delays, a short one for the preview
 * and a long one for saving. Forms whose changes couldn't be stored are kept by item id, until
 * flushPendingEdits() stores them or a new form for that item takes them over.
 */
#include "Features/MenuEditor/ViewModels/InspectorContainerViewModel.h"

#include "Platform/Base/Log.h"

using namespace std::chrono_literals;

namespace {

/// The menu follows the typing, but isn't drawn anew for each letter of a quick typist.
constexpr auto previewDelay = 50ms;
/// What was typed before the last pause outlives a crash, and each pause ends a step of undo.
constexpr auto savingDelay = 1s;

}

InspectorContainerViewModel::InspectorContainerViewModel(Clock& clock)
    : m_clock(clock)
{
}

void InspectorContainerViewModel::setDataSource(std::weak_ptr<MenuDataSource> dataSource)
{
    m_dataSource = std::move(dataSource);
}

std::shared_ptr<InspectorViewModel> InspectorContainerViewModel::currentForm() const
{
    // The visitor needs one return type, so both kinds of form become their common base and the
    // placeholder becomes null.
    return std::visit(
        [](const auto& form) -> std::shared_ptr<InspectorViewModel> {
            if constexpr (std::same_as<std::decay_t<decltype(form)>, std::monostate>)
                return nullptr;
            else
                return form;
        },
        m_inspector.value());
}

void InspectorContainerViewModel::showMenuItem(const std::optional<MenuItem>& item)
{
    // Saving comes first, so that the item read below has these edits. A form that still has
    // unsaved changes is put aside, under 0 if its item has no id.
    if (const auto form = currentForm()) {
        form->saveFormData();
        if (form->hasUnsavedChanges())
            m_refusedForms.insert(form->formData.value().id.value_or(0), form);
    }
    closeForm();
    // The given record may be older than what has just been saved.
    const auto dataSource = m_dataSource.lock();
    // Without a data source or an id the given item is shown as it is. If the source has no such
    // item, the placeholder appears.
    const auto current = dataSource && item && item->id ? dataSource->menuItem(*item->id) : item;
    if (!current)
        m_inspector.setValue({});
    else if (current->menuLocation == MenuLocation::statusBar)
        show<StatusBarMenuInspectorViewModel>(*current);
    else
        show<MenuInspectorViewModel>(*current);
}

template <class Form> void InspectorContainerViewModel::show(const MenuItem& item)
{
    const auto form = std::make_shared<Form>(item, m_dataSource);
    // take() also removes the old form from the refused ones, so its changes are from now on only
    // in the new form.
    if (const auto refused = m_refusedForms.take(item.id.value_or(0)))
        form->adoptUnsavedChanges(*refused);
    follow(*form);
    m_inspector.setValue(form);
    Log::debug("[InspectorContainerVM] Showing inspector for MenuItem: '", item.title, "'");
}

void InspectorContainerViewModel::follow(InspectorViewModel& form)
{
    form.menuItemChanged.subscribe([this](const MenuItem& item) { menuItemChanged.send(item); })
        .disposedBy(m_formBag);
    form.showPluginInManagerRequested
        .subscribe([this](const QString& pluginId) { showPluginInManager.send(pluginId); })
        .disposedBy(m_formBag);
    const auto changes = form.formData.projection().asObservable().skip(1);
    // Each edit starts both waits anew: with letters 200 ms apart, the preview follows each
    // letter, but saving waits until 1 s after the last. The form is captured by reference, so
    // these subscriptions must end before it does; closeForm() sees to that by clearing m_formBag.
    changes.debounce(savingDelay, m_clock)
        .subscribe([this, &form](const MenuItem&) {
            // The typing goes on, though the text stays as it is meanwhile.
            if (!m_composedWord.isOpen())
                form.saveTyping();
        })
        .disposedBy(m_formBag);
    changes.debounce(previewDelay, m_clock)
        .subscribe([this, &form](const MenuItem&) {
            if (const auto item = form.currentMenuItem())
                menuItemPreview.send(*item);
        })
        .disposedBy(m_formBag);
}

void InspectorContainerViewModel::flushPendingEdits()
{
    if (const auto form = currentForm())
        form->saveFormData();
    const auto dataSource = m_dataSource.lock();
    if (!dataSource)
        return;
    // A form leaves the list once its item is stored, or if it has no item to store. Those that
    // are refused again stay for the next attempt.
    m_refusedForms.removeIf([&](const auto& refused) {
        const auto item = refused.value()->currentMenuItem();
        return !item || dataSource->updateMenuItem(*item);
    });
}

bool InspectorContainerViewModel::hasUnsavedEdits() const
{
    const auto form = currentForm();
    return !m_refusedForms.isEmpty()
        || (form && form->hasUnsavedChanges() && form->currentMenuItem());
}

bool InspectorContainerViewModel::isPluginUnchanged() const
{
    const auto form = currentForm();
    return form && form->isPluginUnchanged();
}

// The refused forms go too, so hasUnsavedEdits() is false afterwards.
void InspectorContainerViewModel::clearInspector()
{
    m_refusedForms.clear();
    closeForm();
    m_inspector.setValue({});
}

void InspectorContainerViewModel::closeForm()
{
    if (const auto form = currentForm())
        form->close();
    // Cleared after close(), so that what the form reports while closing still gets through. The
    // closed form stays in m_inspector until the caller sets another value.
    m_formBag.clear();
}
