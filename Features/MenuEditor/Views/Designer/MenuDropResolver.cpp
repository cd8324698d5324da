/*
 * Works out where dropped rows belong among all children of a parent, although the outline may
 * show only some of them. A gap between shown rows is first turned into an index among all
 * siblings, then the target is resolved with the dragged rows left out of the count. Both steps
 * use the same sorted sibling list, so their indexes agree.
 */
#include "Features/MenuEditor/Views/Designer/MenuDropResolver.h"

#include <algorithm>

namespace {

std::optional<int> position(const QList<MenuItem>& items, const std::optional<qint64>& id)
{
    const auto found = std::ranges::find(items, id, [](const MenuItem& item) { return item.id; });
    return found == items.end() ? std::nullopt : std::optional(int(found - items.begin()));
}

bool isDragged(const MenuItem& item, const QSet<qint64>& draggedIds)
{
    // An item without an id can't be among the dragged ones.
    return item.id && draggedIds.contains(*item.id);
}

int indexBetweenRows(const QList<MenuItem>& items, const std::optional<qint64>& parentId,
    int childIndex, const QSet<qint64>& draggedIds)
{
    const auto all = MenuDropResolver::siblings(parentId, items);
    // -1 means the end, and other values are held within the list. With A, B, C, D, A dragged and
    // gap 3, the rows before the gap are A, B, C, and without A the index is 2.
    const auto end = all.begin()
        + (childIndex == -1 ? all.size() : std::clamp<qsizetype>(childIndex, 0, all.size()));
    return int(std::count_if(all.begin(), end,
        [&](const MenuItem& sibling) { return !isDragged(sibling, draggedIds); }));
}

}

MenuDropResolver::Target MenuDropResolver::resolve(const QList<MenuItem>& items,
    const std::optional<MenuItem>& proposedItem, int childIndex, const QSet<qint64>& draggedIds)
{
    if (!proposedItem || proposedItem->isSubmenu()) {
        const auto parentId = proposedItem ? proposedItem->id : std::nullopt;
        return { parentId, indexBetweenRows(items, parentId, childIndex, draggedIds) };
    }
    // On a plain item the drop goes right behind it and childIndex plays no part. If that item is
    // itself dragged it isn't found here, and the end is taken.
    const auto others = siblings(proposedItem->parentMenuId, items, draggedIds);
    const auto place = position(others, proposedItem->id);
    return { proposedItem->parentMenuId, place ? *place + 1 : int(others.size()) };
}

QList<MenuItem> MenuDropResolver::siblings(const std::optional<qint64>& parentId,
    const QList<MenuItem>& items, const QSet<qint64>& excludedIds)
{
    QList<MenuItem> siblings;
    std::ranges::copy_if(items, std::back_inserter(siblings), [&](const MenuItem& item) {
        return item.parentMenuId == parentId && !isDragged(item, excludedIds);
    });
    // Items with equal sortOrder keep the order they have in the list.
    std::ranges::stable_sort(siblings, {}, &MenuItem::sortOrder);
    return siblings;
}

int MenuDropResolver::dataSourceIndex(int displayedIndex, const QList<MenuItem>& displayed,
    const QList<MenuItem>& items, const std::optional<qint64>& parentId)
{
    const auto all = siblings(parentId, items);
    if (displayedIndex >= 0 && displayedIndex < displayed.size()) {
        if (const auto place = position(all, displayed[displayedIndex].id))
            return *place;
    }
    // Behind the last shown row the drop stays next to it, ahead of hidden ones: with A, B, C, D
    // and only A and C shown, gap 2 becomes index 3.
    const auto last = displayed.isEmpty() ? std::nullopt : position(all, displayed.last().id);
    return last ? *last + 1 : int(all.size());
}
