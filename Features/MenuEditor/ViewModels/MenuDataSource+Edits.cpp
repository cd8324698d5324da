/*
 * Sends the edits of a menu through `performWrite()`, which remembers the rows, runs the change on
 * the database, loads the tree again and registers a step of undo if the rows differ. Undoing runs
 * `restore()`, which writes the difference between the remembered rows and the present ones, again
 * through `performWrite()`, so that the opposite step is registered as well. `change()` does the
 * like for actions that bring their own way back. `m_pluginSwitches` and the undo history belong
 * together, because the steps of `performWrite()` hold positions in that list.
 */
#include "Core/Analytics/Analytics.h"
#include "Features/MenuEditor/ViewModels/MenuDataSource.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"

#include <algorithm>

namespace {

bool isSame(
    const std::shared_ptr<const MenuItem>& before, const std::shared_ptr<const MenuItem>& after)
{
    // `loadAllMenus()` keeps the pointer of an unchanged row, so this settles most rows without
    // comparing fields.
    if (before == after)
        return true;
    auto item = *before;
    // Saving renews the time even if nothing else is different; that alone is worth no step of
    // undo.
    item.updatedAt = after->updatedAt;
    return item == *after;
}

/// As the Edit menu calls it.
QString shownName(const QString& actionName, const UndoManager& undoManager)
{
    const auto name = localized(actionName);
    if (undoManager.isUndoing())
        return localized("撤销 %@", name);
    return undoManager.isRedoing() ? localized("重做 %@", name) : name;
}

}

bool MenuDataSource::performWrite(const QString& actionName,
    const std::function<void(SQLite::Database&)>& body, const QList<qint64>& movedIds)
{
    // Before the first successful load `m_rows` is empty, and an undo to that would remove the
    // whole menu. Such a write gets no step.
    const auto snapshot = m_hasLoaded ? std::optional(m_rows) : std::nullopt;
    try {
        m_menuManager.change(body);
    } catch (...) {
        const auto error = std::current_exception();
        Log::error("[MenuDataSource] ", actionName, " failed: ", error);
        Analytics::captureError(error, { { "action", actionName }, { "location", m_location } });
        if (m_writeFailureHandler)
            m_writeFailureHandler(shownName(actionName, m_undoManager), error);
        return false;
    }
    loadAllMenus();
    // Such as the reset of an item that is like its template.
    if (!snapshot || std::ranges::equal(*snapshot, m_rows, isSame))
        return true;
    // The present length of `m_pluginSwitches` marks where the later switches begin. With 2 in the
    // list now and a third to come, the undo replays from position 2, which is the third alone.
    m_undoManager.registerUndo(localized(actionName),
        [=, this, snapshot = *snapshot, firstSwitch = m_pluginSwitches.size()] {
            return restore(snapshot, firstSwitch, actionName, movedIds);
        });
    return true;
}

void MenuDataSource::change(const QString& actionName, const std::function<void()>& change,
    const std::function<void()>& wayBack)
{
    change();
    m_undoManager.registerUndo(localized(actionName), [=, this] {
        m_movedIds.clear();
        try {
            // Swapped, so that undoing registers the change itself as the way forward. `this->` is
            // needed because the parameter hides the method.
            this->change(actionName, wayBack, change);
        } catch (...) {
            if (m_writeFailureHandler)
                m_writeFailureHandler(
                    shownName(actionName, m_undoManager), std::current_exception());
        }
        return true;
    });
}

void MenuDataSource::pluginWasSwitched(const QString& pluginId, bool isEnabled)
{
    // Only ever appended, as registered steps refer to positions in the list.
    m_pluginSwitches.append({ pluginId, isEnabled });
}

QList<MenuItem> MenuDataSource::movedItems() const
{
    QList<MenuItem> items;
    for (const auto id : m_movedIds) {
        if (const auto item = menuItem(id))
            items.append(*item);
    }
    return items;
}

bool MenuDataSource::restore(
    Rows snapshot, qsizetype firstSwitch, const QString& actionName, const QList<qint64>& movedIds)
{
    m_movedIds = movedIds;
    // The snapshot is older than these switches and would turn the plugin's items back. They are
    // replayed in order, so the last one for a plugin wins.
    for (const auto& [pluginId, isEnabled] : m_pluginSwitches.sliced(firstSwitch)) {
        for (auto& row : snapshot) {
            if (row->pluginId != pluginId || row->enabled == isEnabled)
                continue;
            // The row may be shared with the tree and other snapshots, so a changed copy takes its
            // place.
            auto item = *row;
            item.enabled = isEnabled;
            row = std::make_shared<const MenuItem>(std::move(item));
        }
    }

    const auto* activity = m_undoManager.isRedoing() ? "Redo" : "Undo";
    // Rows that another process has changed would be missed, and ids inserted twice.
    loadAllMenus();

    QList<MenuItem> missing;
    QList<MenuItem> changed;
    // What the snapshot doesn't take out of this copy is surplus. Snapshot rows 1, 2, 3 against
    // loaded 2, 3, 4, where 3 differs: 1 is missing, 3 changed, 4 surplus.
    auto surplus = m_rowsById;
    for (const auto& row : snapshot) {
        const auto loaded = surplus.take(*row->id);
        if (!loaded)
            missing.append(*row);
        else if (loaded != row && *loaded != *row)
            changed.append(*row);
    }
    const auto surplusIds = surplus.keys();
    if (missing.isEmpty() && changed.isEmpty() && surplusIds.isEmpty()) {
        Log::warning("[MenuDataSource:", m_location, "] ", activity, " '", actionName,
            "': snapshot already matches, nothing to do");
        return true;
    }

    const auto goBack = [&](SQLite::Database& database) {
        // The order matters where rows refer to each other: a changed row may go back below a
        // missing one, and a surplus submenu goes last, when the rows of the snapshot no longer
        // lie in it.
        MenuManager::restore(database, missing);
        MenuManager::save(database, changed);
        MenuManager::remove(database, surplusIds);
    };
    const bool isDone = performWrite(actionName, goBack, movedIds);
    Log::info("[MenuDataSource:", m_location, "] ", activity, " '", actionName, "': +",
        missing.size(), " ~", changed.size(), " -", surplusIds.size());
    return isDone;
}

void MenuDataSource::removeMenuItem(const MenuItem& item)
{
    const auto ids = subtree({ item }).values();
    if (!ids.isEmpty() && performWrite("删除菜单项", [&](SQLite::Database& database) {
            MenuManager::remove(database, ids);
        }))
        Log::info(
            "[MenuDataSource] Removed menu item and ", ids.size() - 1, " children: ", item.title);
}

void MenuDataSource::removeMenuItems(const QList<MenuItem>& items)
{
    // A set, so a child selected along with its submenu is in it once. It is empty if no item has
    // an id, and then nothing is written.
    const auto ids = subtree(items).values();
    if (!ids.isEmpty() && performWrite("批量删除菜单项", [&](SQLite::Database& database) {
            MenuManager::remove(database, ids);
        }))
        Log::info("[MenuDataSource] Batch removed ", ids.size(), " menu items");
}

bool MenuDataSource::updateMenuItem(const MenuItem& item)
{
    // False also stands for nothing to store; a caller that must tell this from a failure compares
    // first, as `saveFormData()` of the form does.
    if (item.id && menuItem(*item.id) == item)
        return false;
    auto stored = item;
    stored.menuLocation = m_location;
    const auto save = [&](SQLite::Database& database) {
        stored = MenuManager::save(database, { stored }).first();
    };
    if (!performWrite("修改菜单项", save))
        return false;
    // Another process may have deleted it meanwhile.
    if (!menuItem(*stored.id))
        return false;
    Log::info("[MenuDataSource] Updated menu item: ", item.title);
    return true;
}

bool MenuDataSource::updateMenuItems(const QList<MenuItem>& items)
{
    return performWrite(
        "修改菜单项", [&](SQLite::Database& database) { MenuManager::save(database, items); });
}

void MenuDataSource::updateLeftItem(qint64 id, const std::function<void(MenuItem&)>& change)
{
    auto item = menuItem(id);
    if (!item)
        return;
    change(*item);
    if (updateMenuItem(*item))
        leftItemChanged.send(*item);
}

std::optional<MenuItem> MenuDataSource::resetMenuItem(const MenuItem& item)
{
    if (!item.id)
        return std::nullopt;
    std::optional<MenuItem> reset;
    const auto resetItem = [&](SQLite::Database& database) {
        reset = MenuManager::resetToTemplate(database, *item.id);
    };
    if (!performWrite("重置菜单项", resetItem))
        return std::nullopt;
    Log::info("[MenuDataSource] Reset menu item to default: ", reset->title);
    // An item that was like its template already is answered too, though it got no step of undo.
    return reset;
}

void MenuDataSource::resetUndoHistory()
{
    // Both go together: a step left behind would slice the emptied list from a position beyond its
    // end.
    m_undoManager.removeAllActions();
    m_pluginSwitches.clear();
    Log::debug("[MenuDataSource:", m_location, "] Undo history cleared");
}

void MenuDataSource::setWriteFailureHandler(WriteFailureHandler handler)
{
    m_writeFailureHandler = std::move(handler);
}
