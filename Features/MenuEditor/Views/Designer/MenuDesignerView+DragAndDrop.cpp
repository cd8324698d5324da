/*
 * Turns lines of dragged text into edits of the menu, and moves selected rows by keyboard through
 * the same steps. A drop is judged first and carried out only if that judgement allows it: library
 * lines become new items, lines that name items of this menu move them. The gap between shown rows
 * is translated into a parent and an index among all its children before the data source is
 * changed. The outline is brought up to date after that, because it shows what the data source
 * holds.
 */
#include "Core/Data/MenuTemplateManager.h"
#include "Features/MenuEditor/ViewModels/MenuDataSource.h"
#include "Features/MenuEditor/Views/Designer/MenuDesignerModel.h"
#include "Features/MenuEditor/Views/Designer/MenuDesignerOutline.h"
#include "Features/MenuEditor/Views/Designer/MenuDesignerView.h"
#include "Features/MenuEditor/Views/Designer/MenuDropResolver.h"
#include "Features/MenuEditor/Views/DragPayload.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Desktop/Look/ScreenReader.h"

namespace {

using Templates = MenuTemplateManager::Templates;

/// What a drag from the library carries; nothing when it began elsewhere. Its first line decides
/// between a group and single templates.
std::optional<Templates> libraryTemplates(const QStringList& lines)
{
    const auto& library = MenuTemplateManager::shared();
    if (const auto group = DragPayload::group(lines.value(0)))
        return library.fetch(rawValue(*group));
    // An empty optional sends the callers on to read the lines as items of the menu, while an
    // empty list still counts as a library drag and is refused for want of a fitting template.
    if (!DragPayload::templateId(lines.value(0)))
        return std::nullopt;
    Templates templates;
    // Lines with an unreadable id or an unknown template are passed over, so one of them doesn't
    // spoil the others.
    for (const auto& line : lines) {
        const auto id = DragPayload::templateId(line);
        if (const auto menuTemplate = id ? library.fetch(*id) : nullptr)
            templates.append(menuTemplate);
    }
    return templates;
}

QString titleOf(const std::optional<MenuItem>& parent) { return parent ? parent->title : "root"; }

}

Qt::DropAction MenuDesignerView::validateDrop(
    const QStringList& lines, const std::optional<MenuItem>& target, int childIndex) const
{
    const auto isOnPlainRow = target && !target->isSubmenu() && childIndex == onTheRow;
    if (!dataSource() || isOnPlainRow)
        return Qt::IgnoreAction;

    if (const auto templates = libraryTemplates(lines)) {
        if (!fitting(*templates, m_menuType).isEmpty())
            return Qt::CopyAction;
        Log::info("[MenuDesignerView] Rejected drop: none of ", templates->size(),
            " template(s) fit the current menu type");
        return Qt::IgnoreAction;
    }
    const auto items = draggedItems(lines);
    // One item that can't go there refuses the whole drag. For an empty list all_of is true, so
    // the isEmpty test below is still needed.
    const auto canMove = std::ranges::all_of(
        items, [&](const MenuItem& item) { return dataSource()->canMove(item, target); });
    return canMove && !items.isEmpty() ? Qt::MoveAction : Qt::IgnoreAction;
}

bool MenuDesignerView::acceptDrop(
    const QStringList& lines, const std::optional<MenuItem>& target, int childIndex)
{
    // This also makes sure that there is a data source, which the steps below use without asking
    // again.
    if (validateDrop(lines, target, childIndex) == Qt::IgnoreAction)
        return false;
    const auto templates = libraryTemplates(lines);
    if (!templates) {
        const auto items = draggedItems(lines);
        moveItems(items, landing(target, childIndex, items));
        return true;
    }
    const auto place = landing(target, childIndex);
    if (const auto group = DragPayload::group(lines.first()))
        return insertGroup(*group, fitting(*templates, m_menuType), place);
    insertTemplates(fitting(*templates, m_menuType), place);
    return true;
}

QList<MenuItem> MenuDesignerView::draggedItems(const QStringList& lines) const
{
    QList<MenuItem> items;
    for (const auto& line : lines) {
        const auto id = DragPayload::itemId(line, m_menuType);
        if (const auto item = id ? dataSource()->menuItem(*id) : std::nullopt)
            items.append(*item);
    }
    return dataSource()->outermostItems(items);
}

QList<MenuItem> MenuDesignerView::shownChildren(const std::optional<MenuItem>& parent) const
{
    const auto parentRow = parent ? m_model->row(*parent->id) : QModelIndex();
    QList<MenuItem> children;
    for (int position = 0; position < m_model->rowCount(parentRow); ++position) {
        MenuItem child;
        // The id is all that dataSourceIndex compares, so the other fields keep their defaults.
        child.id = m_model->index(position, 0, parentRow).internalId();
        children.append(child);
    }
    return children;
}

MenuDesignerView::Landing MenuDesignerView::landing(
    const std::optional<MenuItem>& target, int childIndex, const QList<MenuItem>& movedItems) const
{
    const auto items = dataSource()->allMenuItems();
    // onTheRow skips the translation, since the resolver itself reads -1 as the end of the group.
    // Otherwise rows hidden by a search are counted in: with children A, B, C, D and only B and D
    // shown, gap 1 becomes index 3, just before D.
    if (childIndex != onTheRow) {
        childIndex = MenuDropResolver::dataSourceIndex(
            childIndex, shownChildren(target), items, target ? target->id : std::nullopt);
    }
    QSet<qint64> movedIds;
    for (const auto& item : movedItems)
        movedIds.insert(*item.id);
    // The index still counts the dragged rows here. The resolver takes off those that lie before
    // the gap, as they will be gone from there when the items are put back.
    const auto place = MenuDropResolver::resolve(items, target, childIndex, movedIds);
    return { place.parentId ? dataSource()->menuItem(*place.parentId) : std::nullopt, place.index };
}

void MenuDesignerView::moveItems(const QList<MenuItem>& items, const Landing& landing)
{
    dataSource()->moveMenuItems(items, landing.parent, landing.index);
    showPlaced(items);
    Log::info("[MenuDesignerView] Drag & drop completed: moved ", items.size(),
        " item(s) to parent=", titleOf(landing.parent), " at index=", landing.index);
}

void MenuDesignerView::moveSelection(int step)
{
    // Past neighbours that it hides, the item would leave its group at once.
    endSearch();
    // Rows are looked up only now, after the search has ended, since that can change them.
    // handleKey calls this only with an item selected, which first() and last() rely on.
    const auto items = dataSource()->outermostItems(selectedMenuItems());
    const bool isUp = step < 0;
    const auto row = m_model->row(*(isUp ? items.first() : items.last()).id);
    const auto neighbour = row.siblingAtRow(row.row() + step);
    const auto item = menuItem(neighbour);
    // A group without children counts as open, or the keyboard could never put a first item into
    // it.
    const bool isOpenGroup = item && item->isSubmenu()
        && (m_outline->isExpanded(neighbour) || !m_model->hasChildren(neighbour));

    auto parent = row.parent();
    // Gaps are counted with the moving row still in place. From row 3, up means gap 2, before the
    // neighbour, and down means gap 5, after the neighbour in row 4; landing then takes the row
    // itself off, which leaves index 4.
    int gap = row.row() + (isUp ? -1 : 2);
    if (isOpenGroup) {
        parent = neighbour;
        // Going up, the item enters the group from below and becomes its last child; going down,
        // its first.
        gap = isUp ? m_model->rowCount(neighbour) : 0;
    } else if (!neighbour.isValid()) {
        // At either end of the top level there is no group to leave.
        if (!parent.isValid())
            return;
        gap = parent.row() + (isUp ? 0 : 1);
        parent = parent.parent();
    }
    {
        const QuietChange quiet;
        moveItems(items, landing(menuItem(parent), gap, items));
    }
    sayPlace();
}

void MenuDesignerView::sayPlace() const
{
    const auto row = m_outline->currentIndex();
    const auto place
        = localized("第 %d 项，共 %d 项", row.row() + 1, m_model->rowCount(row.parent()));
    // At the top level the parent index is invalid and its text empty, so only the position is
    // spoken.
    const auto group = row.parent().data().toString();
    sayChangedRow(*m_outline, row, group.isEmpty() ? place : group + ", " + place);
}

bool MenuDesignerView::insertGroup(
    MenuGroup group, const Templates& templates, const Landing& landing)
{
    auto submenu = defaultMenuItem(ActionType::submenu);
    submenu.title = storedTitle(group);
    QList<MenuItem> children;
    for (const auto& menuTemplate : templates)
        children.append(menuTemplate->makeMenuItem());
    const auto stored
        = dataSource()->insertSubmenu(submenu, children, landing.index, landing.parent);
    if (!stored) {
        Log::error("[MenuDesignerView] Failed to create submenu group '", submenu.title, "'");
        return false;
    }
    // uncover opens groups only at the next reload, so it has to come before showPlaced. Only the
    // new submenu is passed on there, which selects it and not its children.
    uncover(dataSource()->siblings(stored->id));
    showPlaced({ *stored });
    Log::info("[MenuDesignerView] Created submenu '", submenu.title, "' with ", templates.size(),
        " child items at parent=", titleOf(landing.parent));
    return true;
}

void MenuDesignerView::insertTemplates(const Templates& templates, const Landing& landing)
{
    QList<MenuItem> items;
    QStringList titles;
    for (const auto& menuTemplate : templates) {
        items.append(menuTemplate->makeMenuItem());
        titles.append(menuTemplate->title);
    }
    const auto stored = dataSource()->insertMenuItems(items, landing.index, landing.parent);
    if (stored.isEmpty())
        return;
    // The stored records are passed on, not those made from the templates, because rows are
    // selected by id.
    showPlaced(stored);
    Log::info("[MenuDesignerView] Created ", stored.size(), " menu item(s) from templates ",
        titles.join(", "), " at parent=", titleOf(landing.parent), " index=", landing.index);
}

bool MenuDesignerView::removeDraggedOut(const QStringList& lines)
{
    const auto items = dataSource() ? draggedItems(lines) : QList<MenuItem>();
    // When removeItems asks the user first it returns false, so nothing is logged or reported as
    // removed here, even if the answer is yes later.
    if (items.isEmpty() || !removeItems(items))
        return false;
    Log::info("[MenuDesignerView] Removed ", items.size(), " menu item(s) by dragging out");
    return true;
}
