/*
 * Shows the edited menu as a searchable tree and keeps selection, open groups and scroll position
 * steady while its rows are replaced. Signals from the view model lead to one central reload,
 * which notes ids, rebuilds the rows, and finds the same items again by id. Key presses, the
 * selection and removals go the other way, mostly as messages to the view model. While rows are
 * being replaced a flag holds back selection messages, and at most one is sent at the end.
 */
#include "Features/MenuEditor/Views/Designer/MenuDesignerView.h"

#include "Common/Views/EmptyStateView.h"
#include "Common/Views/ExpandCollapseButton.h"
#include "Common/Views/SearchField.h"
#include "Core/Data/Notifications.h"
#include "Features/MenuEditor/ViewModels/MenuDataSource.h"
#include "Features/MenuEditor/Views/Designer/MenuDesignerModel.h"
#include "Features/MenuEditor/Views/Designer/MenuDesignerOutline.h"
#include "Features/MenuEditor/Views/Designer/OutlineCell.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Desktop/Dialogs/Alert.h"
#include "Platform/Desktop/Look/ScreenReader.h"

#include <algorithm>
#include <QKeyEvent>
#include <QMenu>
#include <QPushButton>
#include <QScopedValueRollback>
#include <QScrollBar>
#include <QVBoxLayout>

using namespace std::chrono_literals;

namespace {

constexpr auto typingPause = 200ms;

bool isShown(const QTreeView& outline, QModelIndex row)
{
    // Noted before the loop, which ends with row invalid in any case. Whether the row itself is
    // open doesn't matter, only the groups around it.
    const auto isRow = row.isValid();
    while ((row = row.parent()).isValid()) {
        if (!outline.isExpanded(row))
            return false;
    }
    return isRow;
}

}

// Members are set up in the order of their declaration, so the outline exists before the expand
// button takes a reference to it. The two setup calls run this class's own versions, as virtual
// calls in a constructor do.
MenuDesignerView::MenuDesignerView(MenuDisplayType menuType, Clock& clock)
    : m_menuType(menuType)
    , m_clock(clock)
    , m_model(new MenuDesignerModel(menuType, this))
    , m_outline(new MenuDesignerOutline(*this))
    , m_expandButton(new ExpandCollapseButton(*m_outline))
    , m_emptyState(new EmptyStateView)
    , m_searchField(new SearchField(localized("搜索菜单...")))
    , m_restoreDefaultsButton(makeButton(localized("恢复默认"), Bezel::Rounded, 13))
{
    setupUI();
    setupBindings();
}

void MenuDesignerView::setupUI()
{
    // This has to come before setupBindings, because setModel gives the outline the selection
    // model whose signal is connected there.
    m_outline->setModel(m_model);
    m_outline->setItemDelegate(new OutlineCellDelegate(m_outline));
    // Lets the tree take one row's height for all of them, so the delegate must not draw rows of
    // different heights.
    m_outline->setUniformRowHeights(true);
    m_outline->setAccessibleName(localized("菜单项"));
    m_searchField->setAccessibleDescription(localized("菜单项"));
    m_searchField->setList(*m_outline);
    // Clicks and drops are meant for the menu below.
    m_emptyState->setAttribute(Qt::WA_TransparentForMouseEvents);
    m_emptyState->setProperty(searchMessageProperty, true);
    // The layout belongs to the outline, so the message lies over the list and follows its size.
    auto* overlay = new QVBoxLayout(m_outline);
    overlay->setContentsMargins(0, 0, 0, 0);
    overlay->addWidget(m_emptyState);

    auto* search = new QHBoxLayout;
    search->setContentsMargins(8, 8, 8, 8);
    search->setSpacing(6);
    search->addWidget(m_searchField);
    search->addWidget(m_expandButton);
    auto* toolbar = new QHBoxLayout;
    toolbar->setContentsMargins(16, 12, 16, 12);
    toolbar->addStretch();
    toolbar->addWidget(m_restoreDefaultsButton);

    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    layout->addLayout(search);
    layout->addWidget(m_outline);
    layout->addLayout(toolbar);
}

void MenuDesignerView::setupBindings()
{
    connect(m_restoreDefaultsButton, &QPushButton::clicked, this,
        [this] { m_viewModel.restoreDefaultsTapped.send({}); });
    m_searchField->keywords(typingPause, m_clock)
        .subscribe([this](const QString& text) { m_viewModel.searchTextInput.send(text); })
        .disposedBy(disposeBag);

    // Remembered until the next reload, which then sends the selection even if it is the same as
    // before.
    m_viewModel.clearInspectorForDeletion.subscribe([this](auto) { m_isInspectorEmptied = true; })
        .disposedBy(disposeBag);
    m_viewModel.reload
        .subscribe([this](auto) {
            reloadAndExpandAll();
            // After the search, the item that it was for is often selected.
            if (dataSource() && dataSource()->isFiltering())
                m_outline->scrollToTop();
            else if (!selectedIds().isEmpty())
                m_outline->scrollTo(m_outline->currentIndex());
        })
        .disposedBy(disposeBag);
    m_viewModel.itemsChanged.subscribe([this](auto) { reloadRestoringExpansion(); })
        .disposedBy(disposeBag);
    // An imported icon may be one that was missing in other rows as well.
    distributedNotificationStream(Notifications::settingDidChanged)
        .bind([this](const Notification&) { m_outline->viewport()->update(); })
        .disposedBy(disposeBag);

    // A reload drops the selection and sets it again. Without this test the inspector would be
    // emptied and filled in between; reload sends the result itself.
    connect(m_outline->selectionModel(), &QItemSelectionModel::selectionChanged, this, [this] {
        if (!m_isReloading)
            sendSelection();
    });
    connect(m_outline, &QTreeView::expanded, this, [this](const QModelIndex& row) {
        // Empty groups count as open, too, and would open by themselves with their first child.
        if (m_model->hasChildren(row))
            m_expandedIds.insert(row.internalId());
    });
    connect(m_outline, &QTreeView::collapsed, this,
        [this](const QModelIndex& row) { m_expandedIds.remove(row.internalId()); });
    connect(m_outline, &OutlineView::menuRequested, this, [this](const QPoint& position) {
        m_outline->popUp(makeContextMenu().release(), position);
    });
}

void MenuDesignerView::setDataSource(std::shared_ptr<MenuDataSource> dataSource)
{
    // The model gets its copy of the pointer first, since the move in the next line leaves the
    // parameter empty.
    m_model->setDataSource(dataSource);
    m_viewModel.setDataSource(std::move(dataSource));
    reloadAndExpandAll();
}

std::optional<MenuItem> MenuDesignerView::menuItem(const QModelIndex& row) const
{
    return m_model->menuItem(row);
}

std::optional<MenuItem> MenuDesignerView::selectedMenuItem() const
{
    // The current row need not be selected: takeKeyboardTo, for one, moves it alone. Then the
    // first selected row counts, and with none value(0) is an invalid index.
    const auto current = m_outline->currentIndex();
    return menuItem(m_outline->isSelected(current) ? current : m_outline->selectedRows().value(0));
}

QList<MenuItem> MenuDesignerView::selectedMenuItems() const
{
    QList<MenuItem> items;
    for (const auto& row : m_outline->selectedRows()) {
        if (const auto item = menuItem(row))
            items.append(*item);
    }
    return items;
}

void MenuDesignerView::selectAndReveal(const MenuItem& item)
{
    // select makes the item the current row, so scrolling to the current row leads to it.
    if (item.id && select({ *item.id }))
        m_outline->scrollTo(m_outline->currentIndex());
}

void MenuDesignerView::reloadAndExpandAll() { reload(Groups::AllOpen); }

void MenuDesignerView::reloadRestoringExpansion() { reload(Groups::AsBefore); }

void MenuDesignerView::reloadDataSource()
{
    if (dataSource())
        dataSource()->loadAllMenus();
    // Cleared before the reload, which would otherwise select the same items again.
    m_outline->clearSelection();
    reloadAndExpandAll();
}

void MenuDesignerView::reloadPreservingSelection()
{
    if (dataSource())
        dataSource()->loadAllMenus();
    reloadRestoringExpansion();
}

void MenuDesignerView::reloadItem(const MenuItem& item)
{
    // A row can be missing because a search hides the item, and then there is nothing to redraw.
    if (!item.id || !m_model->row(*item.id).isValid()) {
        Log::warning("[MenuDesignerView] reloadItem: no row shows item ", item.id.value_or(0));
        return;
    }
    m_model->showRecord(item);
}

void MenuDesignerView::reload(Groups groups, const QList<MenuItem>& placedItems)
{
    // All three are noted before the model reloads, and as ids, because indexes of the old rows
    // can't be used afterwards.
    const auto selectedBefore = selectedIds();
    const auto keyboardIds = this->keyboardIds();
    const auto position = m_outline->verticalScrollBar()->value();
    {
        // With the new rows all groups are closed and nothing is selected.
        const QScopedValueRollback reloading(m_isReloading, true);
        m_model->reload();
        // Groups have to be open before anything is selected, since select passes over rows in
        // closed groups.
        if (groups == Groups::AllOpen)
            m_expandButton->expandAll();
        else
            restoreExpansion({});
        // Placed items come first, then the earlier selection. If neither is shown, only the
        // keyboard position is kept and nothing is selected.
        if (!select(idsOf(placedItems)) && !select(selectedBefore))
            takeKeyboardTo(keyboardIds);
    }
    // Set after selecting, as a new current row may have scrolled the list. For a shorter list the
    // scroll bar limits the value to its range.
    m_outline->verticalScrollBar()->setValue(position);
    updateEmptyState();

    // The exchange stands first so that the flag is reset in any case; behind the || it would be
    // skipped when items were placed, and would still be set at the next reload.
    const auto isInspectorOld
        = std::exchange(m_isInspectorEmptied, false) || !placedItems.isEmpty();
    // If 5 and 8 were selected and a search now hides 8, the lists differ and the inspector gets
    // item 5.
    if (isInspectorOld || selectedIds() != selectedBefore)
        sendSelection();
}

void MenuDesignerView::restoreExpansion(const QModelIndex& parent)
{
    for (int position = 0; position < m_model->rowCount(parent); ++position) {
        const auto row = m_model->index(position, 0, parent);
        // A closed group is not entered, so open groups inside it stay closed for now, but their
        // ids are kept. Ids of removed items match no row and do no harm.
        if (m_expandedIds.contains(row.internalId())) {
            m_outline->expand(row);
            restoreExpansion(row);
        }
    }
}

void MenuDesignerView::updateEmptyState()
{
    // Only top-level rows are counted, as there can be no others without them.
    m_emptyState->setVisible(m_model->rowCount() == 0);
    if (dataSource() && dataSource()->isFiltering())
        m_emptyState->setMessage(
            "magnifyingglass", localized("没有匹配的菜单"), localized("试试其它关键词"));
    else
        m_emptyState->setMessage("plus.rectangle.on.folder", localized("从左侧模板库拖入菜单项"),
            localized("或右键此处添加新菜单项"));
}

QList<qint64> MenuDesignerView::idsOf(const QList<MenuItem>& items)
{
    QList<qint64> ids;
    // Every item must have an id already; value() throws otherwise.
    for (const auto& item : items)
        ids.append(item.id.value());
    return ids;
}

QList<qint64> MenuDesignerView::selectedIds() const
{
    QList<qint64> ids;
    for (const auto& row : m_outline->selectedRows())
        ids.append(row.internalId());
    return ids;
}

bool MenuDesignerView::select(const QList<qint64>& ids)
{
    QItemSelection selection;
    for (const auto id : ids) {
        // Ids without a visible row are left out, so part of a selection can survive.
        if (const auto row = m_model->row(id); isShown(*m_outline, row))
            selection.select(row, row);
    }
    if (selection.isEmpty())
        return false;
    auto* rows = m_outline->selectionModel();
    // The current row is set first and without touching the selection; the next call then replaces
    // the old selection in one step, with one signal.
    rows->setCurrentIndex(selection.first().topLeft(), QItemSelectionModel::NoUpdate);
    rows->select(selection, QItemSelectionModel::ClearAndSelect);
    return true;
}

QList<qint64> MenuDesignerView::keyboardIds() const
{
    auto above = m_outline->currentIndex();
    const qint64 current = above.internalId();
    // Walks up past the selected rows to the first that would remain if they were removed. With
    // rows 4 and 5 selected and 5 current, the ids of rows 5 and 3 are returned. Above the top row
    // the index is invalid and not selected, which ends the loop with id 0.
    do
        above = m_outline->indexAbove(above);
    while (m_outline->isSelected(above));
    return { current, qint64(above.internalId()) };
}

void MenuDesignerView::takeKeyboardTo(const QList<qint64>& ids)
{
    for (const auto id : ids) {
        if (const auto row = m_model->row(id); isShown(*m_outline, row)) {
            // NoUpdate moves the arrow keys' starting point without selecting the row, so Delete
            // doesn't hit an item that the user hasn't chosen.
            m_outline->selectionModel()->setCurrentIndex(row, QItemSelectionModel::NoUpdate);
            return;
        }
    }
}

void MenuDesignerView::sendSelection()
{
    const auto items = selectedMenuItems();
    // With several items selected the inspector gets none, just as with no selection.
    m_viewModel.itemSelected.send(items.size() == 1 ? std::optional(items.first()) : std::nullopt);
}

bool MenuDesignerView::handleKey(const QKeyEvent& event)
{
    const auto item = selectedMenuItem();
    // False leaves the key to the caller.
    if (!item)
        return false;
    const bool isSwitch = event.key() == Qt::Key_D && event.modifiers() == Qt::ControlModifier;
    // One that is held would leave it to chance whether the item ends on or off.
    if (isSwitch && event.isAutoRepeat())
        return true;
    if (event.key() == Qt::Key_Delete || event.key() == Qt::Key_Backspace)
        removeSelection();
    else if (isSwitch)
        enableSelection(!item->enabled);
    else if (event.key() == Qt::Key_F2)
        m_viewModel.nameWanted.send(*item->id);
    else if (event.key() == Qt::Key_Up && event.modifiers() == Qt::AltModifier)
        moveSelection(-1);
    else if (event.key() == Qt::Key_Down && event.modifiers() == Qt::AltModifier)
        moveSelection(1);
    else
        return false;
    return true;
}

void MenuDesignerView::search() { m_searchField->start(); }

void MenuDesignerView::takeKeys() { m_outline->setFocus(); }

void MenuDesignerView::removeSelection() { removeItems(selectedMenuItems()); }

bool MenuDesignerView::removeItems(const QList<MenuItem>& items)
{
    // The items are copied into the closure, because the answer to the question may come after
    // this call has returned.
    const auto remove = [this, items] {
        if (items.size() == 1)
            m_viewModel.removeMenuItem.send(items.first());
        else
            m_viewModel.removeMenuItems.send(items);
    };
    // One that got another title is still shown, though the search wouldn't find it any more.
    const auto hiddenCount = std::ranges::count_if(
        dataSource()->subtree(items), [this](qint64 id) { return !m_model->row(id).isValid(); });
    if (!dataSource()->isFiltering() || hiddenCount == 0) {
        remove();
        return true;
    }
    const Alert question {
        .message = localized("连同没有显示的项目一起移除？"),
        .detail = localized("分组里还有 %d 个项目不符合搜索，所以没有显示。", hiddenCount),
        .style = Alert::Style::Warning,
        .buttons = { localized("移除"), localized("取消") },
    };
    question.ask(this, [remove](int button) {
        if (button == 0)
            remove();
    });
    return false;
}

void MenuDesignerView::enableSelection(bool isEnabled)
{
    auto items = selectedMenuItems();
    for (auto& item : items)
        item.enabled = isEnabled;
    // Saved first: if that fails, rows and inspector keep showing the old state.
    if (!dataSource()->updateMenuItems(items))
        return;
    for (const auto& item : items) {
        reloadItem(item);
        Log::info(
            "[MenuDesignerView] Toggled enabled to ", int(isEnabled), " for '", item.title, "'");
    }
    // The inspector would switch it back with its old copy.
    sendSelection();
}

std::optional<EditCommandTarget::State> MenuDesignerView::editCommandState(
    EditCommand command) const
{
    if (command != EditCommand::Delete)
        return std::nullopt;
    // One selected row is enough, the same selection that removeSelection works on.
    return State { .isEnabled = !selectedIds().isEmpty() };
}

void MenuDesignerView::performEditCommand(EditCommand command)
{
    if (command == EditCommand::Delete)
        removeSelection();
}
