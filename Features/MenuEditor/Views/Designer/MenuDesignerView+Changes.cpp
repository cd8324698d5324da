#include "Features/MenuEditor/Views/Designer/MenuDesignerView.h"

#include "Common/Views/SearchField.h"
#include "Features/MenuEditor/ViewModels/MenuDataSource.h"
#include "Features/MenuEditor/Views/Designer/MenuDesignerModel.h"
#include "Features/MenuEditor/Views/Designer/MenuDesignerOutline.h"
#include "Platform/Desktop/Look/ScreenReader.h"

#include <algorithm>

void MenuDesignerView::showAdded(const QList<MenuItem>& items)
{
    uncover(items);
    reloadRestoringExpansion();
    // Both in view, if there is room.
    if (!selectedIds().isEmpty())
        m_outline->scrollTo(m_outline->currentIndex());
    else // The keys would begin at the first of all rows, far from there.
        takeKeyboardTo(idsOf(items));
    const auto last = m_model->row(*items.last().id);
    m_outline->scrollTo(last);
    sayRow(*m_outline, last);
}

void MenuDesignerView::uncoverChange(const QList<MenuItem>& itemsBefore)
{
    uncover(dataSource()->outermostItems(changedItems(itemsBefore)));
    auto removed = itemsBefore;
    removed.removeIf([this](const MenuItem& item) { return dataSource()->menuItem(*item.id); });
    // The list still shows them, and will stay where it is.
    if (!removed.isEmpty())
        m_outline->scrollTo(m_model->row(*dataSource()->outermostItems(removed).first().id));
}

void MenuDesignerView::showChange(const QList<MenuItem>& itemsBefore)
{
    const auto changedItems = this->changedItems(itemsBefore);
    const auto changed = idsOf(changedItems);
    const auto selected = selectedIds();
    const bool isSelected = !selected.isEmpty()
        && std::ranges::all_of(selected, [&](qint64 id) { return changed.contains(id); });
    // The inspector alone shows most of what can be changed.
    if (isSelected || select(idsOf(dataSource()->outermostItems(changedItems)))) {
        // All of them, if there is room.
        m_outline->scrollTo(m_outline->selectedRows().last());
        m_outline->scrollTo(m_outline->currentIndex());
    }
    sayRow(*m_outline, m_outline->currentIndex());
}

QList<MenuItem> MenuDesignerView::changedItems(const QList<MenuItem>& itemsBefore) const
{
    // Their neighbours have only made room for them.
    const auto moved = dataSource()->movedItems();
    if (!moved.isEmpty())
        return moved;
    QHash<qint64, MenuItem> before;
    for (const auto& item : itemsBefore)
        before.insert(*item.id, item);
    QList<MenuItem> changed;
    for (const auto& item : dataSource()->allMenuItems()) {
        auto known = before.value(*item.id);
        known.updatedAt = item.updatedAt;
        known.sortOrder = item.sortOrder;
        if (known != item)
            changed.append(item);
    }
    return changed;
}

void MenuDesignerView::showPlaced(const QList<MenuItem>& items)
{
    uncover(items);
    reload(Groups::AsBefore, items);
    // The next thing may be dragged onto it. At the edge the list would scroll away under that.
    const auto row = m_outline->currentIndex();
    const auto below = m_outline->indexBelow(m_model->row(*items.last().id));
    for (const auto& shown : { below, m_outline->indexAbove(row), row })
        m_outline->scrollTo(shown);
}

void MenuDesignerView::uncover(const QList<MenuItem>& items)
{
    // The last letters may still wait for a pause in typing.
    m_viewModel.searchTextInput.send(m_searchField->text());
    bool isHidden = false;
    for (const auto& item : items) {
        const auto placed = dataSource()->menuItem(*item.id);
        QSet<qint64> groups;
        auto parentId = placed ? placed->parentMenuId : std::nullopt;
        while (parentId && !groups.contains(*parentId)) {
            groups.insert(*parentId);
            const auto group = dataSource()->menuItem(*parentId);
            parentId = group ? group->parentMenuId : std::nullopt;
        }
        m_expandedIds += groups;
        isHidden |= placed && !dataSource()->isDisplayed(*placed);
    }
    if (isHidden)
        endSearch();
}

void MenuDesignerView::endSearch()
{
    m_searchField->clear();
    m_viewModel.searchTextInput.send({});
}
