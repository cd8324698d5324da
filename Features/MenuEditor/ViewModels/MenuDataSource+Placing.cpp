/*
 * Puts new and existing items in their places among their siblings. Adding goes behind the highest
 * order, inserting lets `makeRoom()` number the items and list the siblings that shift, and moving
 * numbers the siblings at the target anew. Orders and rows go out in one `performWrite()`, so an
 * action is a single step of undo. Places count in the whole menu, whatever the search hides.
 */
#include "Features/MenuEditor/ViewModels/MenuDataSource.h"
#include "Platform/Base/Log.h"

#include <algorithm>

namespace {

std::optional<qint64> idOf(const std::optional<MenuItem>& parent)
{
    // A parent without an id counts as none, so its items land on the top level.
    return parent ? parent->id : std::nullopt;
}

std::optional<MenuItem> firstOf(const QList<MenuItem>& items)
{
    // Turns the empty list of a failed write into nothing.
    return items.isEmpty() ? std::nullopt : std::optional(items.first());
}

QStringList titles(const QList<MenuItem>& items)
{
    QStringList titles;
    for (const auto& item : items)
        titles.append(item.title);
    return titles;
}

QString placeName(const std::optional<qint64>& parentId)
{
    return parentId ? QString::number(*parentId) : "root";
}

}

std::optional<MenuItem> MenuDataSource::addMenuItem(
    const MenuItem& item, const std::optional<MenuItem>& parent)
{
    return firstOf(addMenuItems({ item }, parent));
}

QList<MenuItem> MenuDataSource::addMenuItems(
    QList<MenuItem> items, const std::optional<MenuItem>& parent)
{
    // Siblings with the orders 0, 3 and 7 put the first new item at 8 and the next at 9. Without
    // siblings it starts at 0.
    int order = 0;
    // Orders may have gaps.
    for (const auto& sibling : siblings(idOf(parent)))
        order = std::max(order, sibling.sortOrder + 1);
    for (auto& item : items) {
        item.menuLocation = m_location;
        item.parentMenuId = idOf(parent);
        item.sortOrder = order++;
    }
    // The saved rows replace those passed in, so that the answer has their ids.
    const auto save
        = [&](SQLite::Database& database) { items = MenuManager::save(database, items); };
    if (items.isEmpty() || !performWrite("添加菜单项", save))
        return {};
    Log::info("[MenuDataSource] Added ", items.size(), " menu item(s): ", titles(items));
    return items;
}

std::optional<MenuItem> MenuDataSource::insertMenuItem(
    const MenuItem& item, int index, const std::optional<MenuItem>& parent)
{
    return firstOf(insertMenuItems({ item }, index, parent));
}

std::optional<MenuItem> MenuDataSource::insertMenuItemAfter(
    const MenuItem& item, const MenuItem& reference)
{
    return firstOf(insertMenuItemsAfter({ item }, reference));
}

QList<MenuItem> MenuDataSource::insertMenuItemsAfter(
    const QList<MenuItem>& items, const MenuItem& reference)
{
    // The caller's copy may be outdated; the loaded one knows the present parent.
    const auto loaded = reference.id ? menuItem(*reference.id) : std::nullopt;
    const auto parentId = (loaded ? *loaded : reference).parentMenuId;
    const auto siblings = this->siblings(parentId);
    const auto place = std::ranges::find(siblings, reference.id, &MenuItem::id);
    // Right behind the reference: found at 2, the place is 3. If it isn't among the siblings, the
    // items go to the end.
    const auto index = place == siblings.end() ? siblings.size() : place - siblings.begin() + 1;
    return insertMenuItems(items, int(index), parentId ? menuItem(*parentId) : std::nullopt);
}

QList<MenuItem> MenuDataSource::insertMenuItems(
    QList<MenuItem> items, int index, const std::optional<MenuItem>& parent)
{
    if (items.isEmpty())
        return {};
    const auto orders = makeRoom(items, index, parent);
    const bool isDone = performWrite("插入菜单项", [&](SQLite::Database& database) {
        MenuManager::updateOrders(database, orders);
        items = MenuManager::save(database, items);
    });
    if (!isDone)
        return {};
    // The order of the first item is the index after clamping, which may differ from the one asked
    // for.
    Log::info("[MenuDataSource] Inserted ", items.size(), " menu item(s) at index ",
        items.first().sortOrder, ": ", titles(items));
    return items;
}

std::optional<MenuItem> MenuDataSource::insertSubmenu(const MenuItem& submenu,
    QList<MenuItem> children, int index, const std::optional<MenuItem>& parent)
{
    QList<MenuItem> stored { submenu };
    const auto orders = makeRoom(stored, index, parent);
    const bool isDone = performWrite("插入菜单项", [&](SQLite::Database& database) {
        MenuManager::updateOrders(database, orders);
        // The submenu is saved first because the children need the id of the stored one as their
        // parent. All in the same write, so that one undo takes back the submenu with its
        // children.
        stored = MenuManager::save(database, stored);
        for (int i = 0; i < children.size(); ++i) {
            children[i].menuLocation = m_location;
            children[i].parentMenuId = stored.first().id;
            children[i].sortOrder = i;
        }
        MenuManager::save(database, children);
    });
    if (!isDone)
        return std::nullopt;
    Log::info("[MenuDataSource] Inserted submenu ", submenu.title, " with ", titles(children));
    return stored.first();
}

MenuDataSource::Orders MenuDataSource::makeRoom(
    QList<MenuItem>& items, int index, const std::optional<MenuItem>& parent) const
{
    const auto siblings = this->siblings(idOf(parent));
    const auto count = int(items.size());
    // An index below 0 means the front, one beyond the end the place behind the last.
    const auto first = std::clamp(index, 0, int(siblings.size()));
    for (int i = 0; i < count; ++i) {
        items[i].menuLocation = m_location;
        items[i].parentMenuId = idOf(parent);
        items[i].sortOrder = first + i;
    }
    Orders orders;
    for (int i = 0; i < siblings.size(); ++i) {
        // With siblings at 0, 1, 2 and two items for index 1, the items take 1 and 2, the first
        // sibling keeps 0 and the others get 3 and 4. Those that already have the right order
        // aren't written. Gaps close on the way.
        const auto order = i < first ? i : i + count;
        if (siblings[i].sortOrder != order)
            orders.append({ *siblings[i].id, order });
    }
    return orders;
}

void MenuDataSource::moveMenuItem(
    const MenuItem& item, const std::optional<MenuItem>& parent, int index)
{
    if (item.id)
        moveMenuItems({ item }, parent, index);
    else
        Log::error("[MenuDataSource] Cannot move item without id");
}

void MenuDataSource::moveMenuItems(
    const QList<MenuItem>& items, const std::optional<MenuItem>& parent, int index)
{
    loadAllMenus();
    const auto parentId = idOf(parent);
    QList<MenuItem> moving;
    // Children of a moving submenu go along with it; moved by themselves they would be pulled out
    // and end up beside it.
    for (const auto& item : outermostItems(items)) {
        const auto loaded = item.id ? menuItem(*item.id) : std::nullopt;
        if (loaded && !moving.contains(*loaded))
            moving.append(*loaded);
    }
    if (moving.isEmpty())
        return;

    const auto siblingsBefore = this->siblings(parentId);
    auto siblings = siblingsBefore;
    // Whole rows are compared, which works because both sides come from the same load. So `moving`
    // has to stay untouched, and the loop below changes copies.
    siblings.removeIf([&](const MenuItem& sibling) { return moving.contains(sibling); });
    // The index counts the siblings without the moving ones: A taken out of A B C D and put at 2
    // gives B C A D.
    const auto first = std::clamp(index, 0, int(siblings.size()));
    QList<MenuItem> newcomers;
    for (int i = 0; i < moving.size(); ++i) {
        auto item = moving[i];
        item.sortOrder = first + i;
        siblings.insert(first + i, item);
        // An item from another parent is saved as a whole, since its parent changes too. For the
        // others the new order is enough.
        if (std::exchange(item.parentMenuId, parentId) != parentId)
            newcomers.append(item);
    }
    // Dropped where they were: the next undo is for the change before.
    if (newcomers.isEmpty()
        && std::ranges::equal(siblings, siblingsBefore, {}, &MenuItem::id, &MenuItem::id))
        return;
    // Numbered from 0 without gaps. The former parent may be left with a gap, which
    // `addMenuItems()` and `makeRoom()` can handle.
    Orders orders;
    for (int i = 0; i < siblings.size(); ++i)
        orders.append({ *siblings[i].id, i });

    QList<qint64> movedIds;
    for (const auto& item : moving)
        movedIds.append(*item.id);
    const auto store = [&](SQLite::Database& database) {
        MenuManager::updateOrders(database, orders);
        MenuManager::save(database, newcomers);
    };
    // The ids travel with the step of undo, so that `movedItems()` can answer the items after it
    // has been undone or redone.
    const bool isDone = performWrite("移动菜单项", store, movedIds);
    const auto moved = moving.size() == 1 ? "menu item '" + moving.first().title + '\''
                                          : QString::number(moving.size()) + " menu items";
    if (isDone)
        Log::info("[MenuDataSource] Moved ", moved, " to parent=", placeName(parentId),
            " at index=", first);
}
