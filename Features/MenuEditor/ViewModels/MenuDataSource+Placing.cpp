#include "Features/MenuEditor/ViewModels/MenuDataSource.h"
#include "Platform/Base/Log.h"

#include <algorithm>

namespace {

std::optional<qint64> idOf(const std::optional<MenuItem>& parent)
{
    return parent ? parent->id : std::nullopt;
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
    MenuItem item, const std::optional<MenuItem>& parent)
{
    item.menuLocation = m_location;
    item.parentMenuId = idOf(parent);
    item.sortOrder = 0;
    // Orders may have gaps.
    for (const auto& sibling : siblings(item.parentMenuId))
        item.sortOrder = std::max(item.sortOrder, sibling.sortOrder + 1);

    if (!performWrite("添加菜单项", [&] { item = m_menuManager.save(item); }))
        return std::nullopt;
    Log::info("[MenuDataSource] Added menu item: ", item.title);
    return item;
}

std::optional<MenuItem> MenuDataSource::insertMenuItem(
    const MenuItem& item, int index, const std::optional<MenuItem>& parent)
{
    const auto stored = insertMenuItems({ item }, index, parent);
    return stored.isEmpty() ? std::nullopt : std::optional(stored.first());
}

std::optional<MenuItem> MenuDataSource::insertMenuItemAfter(
    const MenuItem& item, const MenuItem& reference)
{
    const auto loaded = reference.id ? menuItem(*reference.id) : std::nullopt;
    const auto parentId = (loaded ? *loaded : reference).parentMenuId;
    const auto siblings = this->siblings(parentId);
    const auto place = std::ranges::find(siblings, reference.id, &MenuItem::id);
    const auto index = place == siblings.end() ? siblings.size() : place - siblings.begin() + 1;
    return insertMenuItem(item, index, parentId ? menuItem(*parentId) : std::nullopt);
}

QList<MenuItem> MenuDataSource::insertMenuItems(
    QList<MenuItem> items, int index, const std::optional<MenuItem>& parent)
{
    if (items.isEmpty())
        return {};
    const auto siblings = this->siblings(idOf(parent));
    const auto count = int(items.size());
    const auto first = std::clamp(index, 0, int(siblings.size()));
    for (int i = 0; i < count; ++i) {
        items[i].menuLocation = m_location;
        items[i].parentMenuId = idOf(parent);
        items[i].sortOrder = first + i;
    }
    Orders orders;
    for (int i = 0; i < siblings.size(); ++i) {
        const auto order = i < first ? i : i + count;
        if (siblings[i].sortOrder != order)
            orders.append({ *siblings[i].id, order });
    }

    const bool isDone = performWrite("插入菜单项", [&] {
        if (!orders.isEmpty())
            m_menuManager.updateOrders(orders);
        items = m_menuManager.save(items);
    });
    if (!isDone)
        return {};
    Log::info(
        "[MenuDataSource] Inserted ", count, " menu item(s) at index ", first, ": ", titles(items));
    return items;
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
    for (const auto& item : outermostItems(items)) {
        const auto loaded = item.id ? menuItem(*item.id) : std::nullopt;
        if (loaded && !moving.contains(*loaded))
            moving.append(*loaded);
    }
    if (moving.isEmpty())
        return;

    auto siblings = this->siblings(parentId);
    siblings.removeIf([&](const MenuItem& sibling) { return moving.contains(sibling); });
    const auto first = std::clamp(index, 0, int(siblings.size()));
    QList<MenuItem> newcomers;
    for (int i = 0; i < moving.size(); ++i) {
        auto item = moving[i];
        item.sortOrder = first + i;
        siblings.insert(first + i, item);
        if (std::exchange(item.parentMenuId, parentId) != parentId)
            newcomers.append(item);
    }
    Orders orders;
    for (int i = 0; i < siblings.size(); ++i)
        orders.append({ *siblings[i].id, i });

    const bool isDone = performWrite("移动菜单项", [&] {
        m_menuManager.updateOrders(orders);
        m_menuManager.save(newcomers);
    });
    const auto moved = moving.size() == 1 ? "menu item '" + moving.first().title + '\''
                                          : QString::number(moving.size()) + " menu items";
    if (isDone)
        Log::info("[MenuDataSource] Moved ", moved, " to parent=", placeName(parentId),
            " at index=", first);
}
