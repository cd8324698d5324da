#include "Features/MenuEditor/ViewModels/InspectorViewModel.h"

#include "Core/Plugins/PluginAvailabilityChecker.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"

#include <algorithm>

InspectorViewModel::InspectorViewModel(
    const MenuItem& item, std::weak_ptr<MenuDataSource> dataSource)
    : formData(item)
    , m_dataSource(std::move(dataSource))
    , m_lastSavedItem(item)
{
    if (item.actionType != ActionType::plugin)
        return;
    if (const auto plugin = PluginAvailabilityChecker::check(item.pluginId)) {
        m_pluginName = plugin->displayName;
        m_pluginDisabledReason = plugin->disabledReason;
    }
}

bool InspectorViewModel::isPluginUnchanged() const
{
    if (!isPlugin())
        return true;
    const auto plugin = PluginAvailabilityChecker::check(formData.value().pluginId);
    return plugin.has_value() == m_pluginName.has_value()
        && (!plugin
            || (plugin->displayName == m_pluginName
                && plugin->disabledReason == m_pluginDisabledReason));
}

QString InspectorViewModel::actionTypeDisplayName() const
{
    const auto type = actionType();
    // The library's group has the same name, but holds several.
    if (isScript())
        return localized(QStringLiteral("inspector.脚本"), Fallback { "脚本" });
    const auto name = actionTypeNames().value(type);
    return name.isEmpty() ? type : localized(name);
}

std::optional<MenuItem> InspectorViewModel::currentMenuItem() const
{
    const auto form = formData.value();
    const auto dataSource = m_dataSource.lock();
    auto item = dataSource && form.id ? dataSource->menuItem(*form.id) : std::nullopt;
    // Others may have moved the item or switched it off since the form was opened.
    if (item)
        item->applyChanges(m_lastSavedItem, form);
    return item;
}

void InspectorViewModel::saveFormData()
{
    save();
    m_isTyping = m_isTakingBack = false;
}

void InspectorViewModel::saveTyping()
{
    // After a failure the user has been told, and would be again after each word.
    if (m_hasFailed || !hasUnsavedChanges())
        return;
    save();
}

void InspectorViewModel::save()
{
    const auto form = formData.value();
    if (m_isClosed || form == m_lastSavedItem)
        return;
    const auto dataSource = m_dataSource.lock();
    if (!dataSource) {
        Log::error("[InspectorViewModel] No dataSource, cannot save '", form.title, "'");
        return;
    }
    const auto item = currentMenuItem();
    if (!item)
        return;
    auto& undoManager = dataSource->undoManager();
    if (m_isTakingBack)
        forgetStepsAfter(form, undoManager);
    const bool goesOn = m_isTyping && !hasLostMuch(form);
    if (m_steps.isEmpty() || !undoManager.isLast(m_steps.last())
        || !(goesOn || (m_isTakingBack && form == *m_steps.last())))
        m_steps.append(std::make_shared<MenuItem>(m_lastSavedItem));

    const bool isStoredAlready = dataSource->menuItem(*item->id) == item;
    m_hasFailed = !isStoredAlready && !dataSource->updateMenuItem(*item, m_steps.last());
    if (m_hasFailed)
        return;
    m_lastSavedItem = form;
    m_isTyping = form != *m_steps.last();
    if (!m_isTyping)
        undoManager.forget(m_steps.takeLast());
    if (isStoredAlready)
        return;
    menuItemChanged.send(dataSource->menuItem(*item->id).value_or(*item));
    Log::debug("[InspectorViewModel] Saved '", form.title, "'");
}

/// One undo of a field can lead back past several steps, since Return ends a step but not the
/// memory of the field.
void InspectorViewModel::forgetStepsAfter(const MenuItem& form, UndoManager& undoManager)
{
    const auto beginsHere = [&](const auto& step) { return *step == form; };
    if (std::ranges::none_of(m_steps, beginsHere))
        return;
    while (!beginsHere(m_steps.last()) && undoManager.isLast(m_steps.last()))
        undoManager.forget(m_steps.takeLast());
}

/// A script may be deleted by mistake, and the field forgets it when it is left.
bool InspectorViewModel::hasLostMuch(const MenuItem& form) const
{
    constexpr int much = 40;
    const auto length
        = [](const MenuItem& item) { return item.scriptContent.value_or(QString()).size(); };
    return !m_isTakingBack && length(form) + much < length(m_lastSavedItem);
}

void InspectorViewModel::announcePicture(const QString& iconPath) const
{
    if (const auto dataSource = m_dataSource.lock()) {
        for (const auto& item : dataSource->allMenuItems()) {
            if (item.iconType == IconType::user && item.iconPath == iconPath)
                menuItemChanged.send(item);
        }
    }
    MenuManager::shared().notifyChange();
}

void InspectorViewModel::adoptUnsavedChanges(const InspectorViewModel& other)
{
    formData.change(
        [&](MenuItem& item) { item.applyChanges(other.m_lastSavedItem, other.formData.value()); });
}

void InspectorViewModel::close() { m_isClosed = true; }
