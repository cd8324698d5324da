/*
 * Keeps the menu of one location in memory and answers questions about it. `loadAllMenus()`
 * fetches the rows, `rebuildTree()` arranges them by id and parent, and `applyFilter()` derives
 * the filtered lists; each needs the result of the one before. Rows are shared and constant, and
 * queries hand out copies. What is displayed follows the search, while `siblings()`, `subtree()`
 * and `menuItem()` see the whole menu.
 */
#include "Features/MenuEditor/ViewModels/MenuDataSource.h"

#include "Core/Plugins/PluginTitleLocalizer.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Values/SearchedText.h"

#include <algorithm>
#include <QSet>

MenuDataSource::MenuDataSource(QString location, MenuManager& menuManager)
    : m_location(std::move(location))
    , m_menuManager(menuManager)
{
    loadAllMenus();
}

bool MenuDataSource::loadAllMenus()
{
    auto items = m_menuManager.fetchAllIfReadable(m_location);
    // The old rows stay when the store can't be read. False then means the same as after a load
    // without changes.
    if (!items)
        return false;
    m_hasLoaded = true;
    Rows rows;
    for (auto& item : *items) {
        // An equal row keeps its old object. The comparison of the lists below looks at pointers
        // alone, and would report a change after each load if all rows were made anew.
        const auto known = m_rowsById.value(*item.id);
        rows.append(
            known && *known == item ? known : std::make_shared<const MenuItem>(std::move(item)));
    }
    const bool hasChanged = m_rows != rows;
    m_rows = rows;
    rebuildTree();
    Log::info("[MenuDataSource:", m_location, "] Loaded ", m_rows.size(), " items, ",
        displayedTopLevelItems().size(), " top-level");
    return hasChanged;
}

void MenuDataSource::rebuildTree()
{
    m_rowsById.clear();
    m_topLevelItems.clear();
    m_submenuMap.clear();
    // The store answers them in the order of the menu.
    for (const auto& row : m_rows) {
        // A row whose parent isn't loaded is filed below an id that the walk from the top never
        // reaches.
        m_rowsById.insert(*row->id, row);
        (row->parentMenuId ? m_submenuMap[*row->parentMenuId] : m_topLevelItems).append(row);
    }
    // The filtered lists still hold rows of the previous load.
    applyFilter();
}

QList<MenuItem> MenuDataSource::records(const Rows& rows)
{
    QList<MenuItem> items;
    items.reserve(rows.size());
    for (const auto& row : rows)
        items.append(*row);
    return items;
}

QList<MenuItem> MenuDataSource::allMenuItems() const { return records(m_rows); }

QList<MenuItem> MenuDataSource::displayedTopLevelItems() const
{
    return records(isFiltering() ? m_filteredTopLevelItems : m_topLevelItems);
}

QList<MenuItem> MenuDataSource::displayedChildren(qint64 parentId) const
{
    return records((isFiltering() ? m_filteredSubmenuMap : m_submenuMap).value(parentId));
}

bool MenuDataSource::isDisplayed(const MenuItem& item) const
{
    // During a search the list of the parent is enough: a parent with a shown child is shown
    // itself.
    const auto displayed
        = item.parentMenuId ? displayedChildren(*item.parentMenuId) : displayedTopLevelItems();
    return std::ranges::find(displayed, item.id, &MenuItem::id) != displayed.end();
}

QList<MenuItem> MenuDataSource::siblings(const std::optional<qint64>& parentId) const
{
    // Unfiltered, because new orders are computed from these and hidden items have to be counted.
    return records(parentId ? m_submenuMap.value(*parentId) : m_topLevelItems);
}

std::optional<MenuItem> MenuDataSource::menuItem(qint64 id) const
{
    const auto row = m_rowsById.value(id);
    return row ? std::optional(*row) : std::nullopt;
}

std::optional<MenuItem> MenuDataSource::parent(const MenuItem& item) const
{
    return item.parentMenuId ? menuItem(*item.parentMenuId) : std::nullopt;
}

void MenuDataSource::setSearchFilter(const QString& keyword)
{
    const auto text = searched(keyword.trimmed());
    if (text == m_searchText)
        return;
    m_searchText = text;
    applyFilter();
    if (isFiltering())
        Log::debug("[MenuDataSource] Search filter applied: '", m_searchText, "', found ",
            m_filteredTopLevelItems.size(), " top-level items");
    else
        Log::debug("[MenuDataSource] Search filter cleared");
}

void MenuDataSource::applyFilter()
{
    m_filteredTopLevelItems.clear();
    m_filteredSubmenuMap.clear();
    if (!isFiltering())
        return;
    for (const auto& row : m_topLevelItems) {
        if (isShown(*row))
            m_filteredTopLevelItems.append(row);
    }
}

/// Also remembers which children are shown below it.
bool MenuDataSource::isShown(const MenuItem& item, int level)
{
    Rows children;
    const bool isBottom = level == MenuTree::mostLevels;
    // Each child is asked, even after a hit, since the calls also fill `m_filteredSubmenuMap`.
    // Below the last level nothing is looked at.
    for (const auto& child : isBottom ? Rows() : m_submenuMap.value(*item.id)) {
        if (isShown(*child, level + 1))
            children.append(child);
    }
    const bool hasChildren = !children.isEmpty();
    if (hasChildren)
        m_filteredSubmenuMap.insert(*item.id, std::move(children));
    // A submenu stays for the sake of a match below it. One that matches itself still shows
    // matching children alone: "copy" finds a submenu "Copy" but not its item "Path".
    return hasChildren || titleMatches(item);
}

bool MenuDataSource::titleMatches(const MenuItem& item) const
{
    // The keyword went through `searched()` as well; the titles must, to be comparable.
    return searched(item.title).contains(m_searchText)
        || searched(PluginTitleLocalizer::shared().localizedTitle(item)).contains(m_searchText);
}

QList<MenuItem> MenuDataSource::outermostItems(const QList<MenuItem>& items) const
{
    QSet<qint64> ids;
    for (const auto& item : items) {
        if (item.id)
            ids.insert(*item.id);
    }
    const auto liesInAnother = [&](const MenuItem& item) {
        // Ends the way up if parents form a circle.
        QSet<qint64> visited;
        auto parentId = item.parentMenuId;
        while (parentId && !visited.contains(*parentId)) {
            // If 1 holds 2, 2 holds 3, and 1 and 3 are selected, 3 reaches 1 by way of 2 and is
            // left out.
            if (ids.contains(*parentId))
                return true;
            visited.insert(*parentId);
            const auto parent = m_rowsById.value(*parentId);
            parentId = parent ? parent->parentMenuId : std::nullopt;
        }
        return false;
    };
    auto outermost = items;
    outermost.removeIf(liesInAnother);
    return outermost;
}

bool MenuDataSource::canMove(const MenuItem& item, const std::optional<MenuItem>& parent) const
{
    // The subtree contains the item itself, so this rules out the item as its own parent along
    // with everything below it. The top level is open to all.
    return !parent || !parent->id || !subtree({ item }).contains(*parent->id);
}

QSet<qint64> MenuDataSource::subtree(const QList<MenuItem>& items) const
{
    QSet<qint64> ids;
    QList<qint64> waiting;
    for (const auto& item : items) {
        if (item.id)
            waiting.append(*item.id);
    }
    while (!waiting.isEmpty()) {
        const auto id = waiting.takeLast();
        // A child selected along with its submenu waits twice. This also ends a circle of parents.
        if (ids.contains(id))
            continue;
        ids.insert(id);
        for (const auto& child : m_submenuMap.value(id))
            waiting.append(*child->id);
    }
    return ids;
}
