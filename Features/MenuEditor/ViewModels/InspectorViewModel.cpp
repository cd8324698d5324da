/*
 * Holds a working copy of a menu item and stores it as a difference. `formData` follows the
 * typing, and `currentMenuItem()` lays what differs from `m_lastSavedItem` on the item that the
 * data source holds now. `saveFormData()` moves `m_lastSavedItem` on only after the change is in
 * the store, so a failed one stays pending. A title follows the target folder until the user types
 * one, and a renaming can be taken back along with its steps of undo.
 */
#include "Features/MenuEditor/ViewModels/InspectorViewModel.h"

#include "Core/Actions/DisplayTitle.h"
#include "Core/Plugins/PluginAvailabilityChecker.h"
#include "Core/Plugins/PluginTitleLocalizer.h"
#include "Platform/Base/Files/StandardFolders.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"

namespace {

/// What an item is called as long as nobody has named it.
QString ownTitle(const QString& actionType, const std::optional<QString>& folder)
{
    const auto path = expandingTilde(folder.value_or(QString()));
    // `SectionSkipEmpty` passes over a slash at the end: "/Users/me/Docs/" gives "Docs". Without a
    // folder, or with "/" alone, the name stays empty and the item counts as new.
    const auto name = path.section('/', -1, -1, QString::SectionSkipEmpty);
    const bool isNew = name.isEmpty();
    if (actionType == ActionType::copyTo)
        return isNew ? localized("复制到...") : localized("复制到%@", name);
    if (actionType == ActionType::moveTo)
        return isNew ? localized("移动到...") : localized("移动到%@", name);
    return isNew ? localized("打开文件夹") : name;
}

/// By item.
QHash<qint64, QString>& typedTitles()
{
    // Shared by all forms until the program ends. Entries are never removed, so one counts only
    // while the item still has that very title.
    static QHash<qint64, QString> titles;
    return titles;
}

}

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
    // Missing then and now is unchanged; missing on one side only is a change.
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

void InspectorViewModel::typeTitle(const QString& title)
{
    if (const auto id = formData.value().id)
        typedTitles().insert(*id, title);
    update(&MenuItem::title, title);
}

bool InspectorViewModel::isTitleTyped(const MenuItem& item)
{
    return item.id && typedTitles().value(*item.id) == item.title;
}

void InspectorViewModel::beginRenaming()
{
    // Earlier edits get a step of undo of their own first. Stored together with the typed title,
    // they would lose it in `takeBackTitle()`.
    saveTyping();
    if (const auto dataSource = m_dataSource.lock())
        m_renaming = { formData.value().title, dataSource->undoManager().undoCount() };
}

bool InspectorViewModel::takeBackTitle()
{
    if (!m_renaming)
        return false;
    formData.change([this](MenuItem& item) { item.title = m_renaming->titleBefore; });
    // Pauses in the typing may have stored the new title, so the old one has to be written too.
    // With 5 steps before, two pauses make 7 and this write 8; removing all since 5 takes out the
    // three. If the write fails they stay, as the typed title may still be in the store.
    saveFormData();
    const auto dataSource = m_dataSource.lock();
    if (dataSource && !hasUnsavedChanges())
        dataSource->undoManager().removeActionsSince(m_renaming->undoCountBefore);
    return true;
}

void InspectorViewModel::chooseTargetFolder(const QString& folder)
{
    const auto item = formData.value();
    // A backup may be restored by somebody whose home has another name.
    const auto path = abbreviatingWithTilde(folder);
    if (path == item.targetPath)
        return;
    const auto title = displayTitle(item);
    const bool isOwn = title == ownTitle(item.actionType, item.targetPath)
        || title == ownTitle(item.actionType, std::nullopt)
        || PluginTitleLocalizer::isFactoryTitle(item.title, item.templateId);
    // The title goes into the form first, to be stored along with the path below. A folder item
    // "Docs" for "~/Docs" becomes "Work" with "~/Work", but keeps its title if the user typed
    // "Docs".
    if (isOwn && !isTitleTyped(item))
        update(&MenuItem::title, ownTitle(item.actionType, folder));
    updateAndSave(&MenuItem::targetPath, path);
}

void InspectorViewModel::saveTyping()
{
    // The user has been told, and would be again after each word.
    if (!m_hasFailed)
        saveFormData();
}

void InspectorViewModel::saveFormData()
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
    // Somebody else may have stored the same change. `updateMenuItem()` answers false for an equal
    // item, which would pass for a failure here.
    const bool isStoredAlready = dataSource->menuItem(*item->id) == item;
    m_hasFailed = !isStoredAlready && !dataSource->updateMenuItem(*item);
    if (m_hasFailed)
        return;
    // The form, not the merged item: with the values of others in here, the form's older ones
    // would look like changes and overwrite theirs next time. Set before the signal, so that
    // receivers no longer find this change unsaved.
    m_lastSavedItem = form;
    if (isStoredAlready)
        return;
    menuItemChanged.send(dataSource->menuItem(*item->id).value_or(*item));
    Log::debug("[InspectorViewModel] Saved '", form.title, "'");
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
    // `m_lastSavedItem` stays as it is, so what is taken over counts as unsaved and goes out with
    // the next `saveFormData()`.
    formData.change(
        [&](MenuItem& item) { item.applyChanges(other.m_lastSavedItem, other.formData.value()); });
}

void InspectorViewModel::close() { m_isClosed = true; }
