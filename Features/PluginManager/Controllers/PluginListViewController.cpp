#include "Features/PluginManager/Controllers/PluginListViewController.h"

#include "Common/Views/EmptyStateView.h"
#include "Common/Views/SearchField.h"
#include "Core/PluginHost/LuaPluginManager.h"
#include "Core/PluginHost/PluginManager.h"
#include "Features/PluginManager/Controllers/PluginDropArea.h"
#include "Features/PluginManager/Controllers/PluginIconView.h"
#include "Features/PluginManager/Controllers/PluginTableModel.h"
#include "Features/PluginManager/Controllers/PluginTableView.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Queues/Background.h"
#include "Platform/Desktop/Dialogs/Alert.h"
#include "Platform/Desktop/Look/PlainText.h"
#include "Platform/Desktop/Look/ScreenReader.h"
#include "Platform/Desktop/Look/SymbolIcon.h"
#include "Platform/Desktop/Windows/KeptKeys.h"

#include <algorithm>
#include <QMenu>
#include <QPushButton>
#include <QScrollBar>
#include <QShortcut>
#include <QVBoxLayout>

using namespace std::chrono_literals;

namespace {

constexpr int rowIconSize = 28;
/// A store that answers sooner isn't waited for in words.
constexpr auto storePatience = 500ms;

QPushButton* makeSignButton(const QString& symbol, const QString& name)
{
    auto* button = new QPushButton;
    button->setIcon(symbolIcon(symbol));
    button->setFixedSize(28, 28);
    button->setToolTip(name);
    button->setAccessibleName(name);
    return button;
}

QPushButton* makeButton(const QString& title, int leastWidth)
{
    auto* button = new QPushButton(title);
    button->setMinimumWidth(leastWidth);
    return button;
}

}

PluginListViewController::PluginListViewController(Clock& clock)
    : m_clock(clock)
{
}

void PluginListViewController::viewDidLoad()
{
    setupUI();
    setupBindings();
}

void PluginListViewController::setupUI()
{
    m_searchField = new SearchField(localized("搜索插件..."));
    m_table = new PluginTableView;
    m_searchField->setList(*m_table);
    connect(new QShortcut(QKeySequence::Find, view()), &QShortcut::activated, m_searchField,
        &SearchField::start);
    m_model = qobject_cast<PluginTableModel*>(m_table->model());
    m_stack = new PluginDropArea;
    m_stack->addWidget(m_table);
    m_stack->addWidget(makeStateView());

    auto* search = new QHBoxLayout;
    search->setContentsMargins(8, 8, 8, 8);
    search->addWidget(m_searchField);
    auto* layout = new QVBoxLayout(view());
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    layout->addLayout(search);
    layout->addWidget(m_stack, 1);
    layout->addWidget(makeButtonBar());
}

QWidget* PluginListViewController::makeStateView()
{
    m_retryButton = new QPushButton(localized("重试"));
    m_state = new EmptyStateView;
    m_state->addControl(m_retryButton);
    m_state->setProperty(searchMessageProperty, true);
    // The ground of the table that it stands for.
    m_state->setBackgroundRole(QPalette::Base);
    m_state->setAutoFillBackground(true);
    return m_state;
}

QWidget* PluginListViewController::makeButtonBar()
{
    m_addButton = makeSignButton("plus", localized("安装插件"));
    m_removeButton = makeSignButton("minus", localized("卸载插件"));
    m_checkUpdatesButton = makeButton({}, 80);
    m_refreshButton = makeButton({}, 70);

    auto* bar = new QWidget;
    auto* layout = new QHBoxLayout(bar);
    layout->setContentsMargins(12, 12, 12, 12);
    layout->setSpacing(8);
    layout->addWidget(m_addButton);
    layout->addWidget(m_removeButton);
    layout->addStretch();
    layout->addWidget(m_checkUpdatesButton);
    layout->addWidget(m_refreshButton);
    return bar;
}

void PluginListViewController::setupBindings()
{
    followControls();
    m_viewModel.selectedItemIsInstalled()
        .bind([this](bool isInstalled) { setEnabledKeepingKeys(*m_removeButton, isInstalled); })
        .disposedBy(m_disposeBag);
    m_viewModel.checkUpdatesState
        .bind([this](const auto& state) {
            setEnabledKeepingKeys(*m_checkUpdatesButton, state.isEnabled);
            m_checkUpdatesButton->setText(state.title);
        })
        .disposedBy(m_disposeBag);
    m_viewModel.selectedItem.bind([this](const auto& item) { select(item); })
        .disposedBy(m_disposeBag);
    m_viewModel.reloadTable.subscribe([this](auto) { reloadTable(); }).disposedBy(m_disposeBag);
    m_viewModel.searchKeywordInput.subscribe([this](auto) { showOtherRows(); })
        .disposedBy(m_disposeBag);
    m_viewModel.categorySelected.subscribe([this](auto) { showOtherRows(); })
        .disposedBy(m_disposeBag);
    m_viewModel.storeLoadingState.bind([this](const auto& state) { storeStateDidChange(state); })
        .disposedBy(m_disposeBag);
}

void PluginListViewController::followControls()
{
    m_searchField->keywords(300ms, m_clock)
        .distinct()
        .subscribe([this](const QString& keyword) { m_viewModel.searchKeywordInput.send(keyword); })
        .disposedBy(m_disposeBag);
    connect(m_addButton, &QPushButton::clicked, this,
        [this] { m_viewModel.installFromFileTapped.send({}); });
    connect(m_removeButton, &QPushButton::clicked, this, [this] {
        if (const auto item = m_viewModel.selectedItem.value())
            m_viewModel.uninstallTapped.send(item);
    });
    connect(m_refreshButton, &QPushButton::clicked, this, &PluginListViewController::askToReload);
    connect(m_checkUpdatesButton, &QPushButton::clicked, this,
        [this] { m_viewModel.checkUpdatesTapped.send({}); });
    connect(m_retryButton, &QPushButton::clicked, this, [this] { m_viewModel.retryStoreLoad(); });

    connect(m_table->selectionModel(), &QItemSelectionModel::selectionChanged, this, [this] {
        const auto rows = m_table->selectionModel()->selectedRows();
        m_viewModel.itemSelected.send(rows.isEmpty() ? -1 : rows.first().row());
    });
    connect(m_stack, &PluginDropArea::packageDropped, this,
        [this](const QString& path) { m_viewModel.installFromFileTapped.send(path); });
    connect(m_table, &PluginTableView::doubleClicked, this, [this](const QModelIndex& index) {
        if (const auto item = m_model->items().value(index.row()); item && item->isInstalled())
            m_viewModel.toggleEnabledTapped.send(item->id);
    });
    connect(m_table, &PluginTableView::menuRequested, this, [this](const QPoint& position) {
        auto* menu = makeContextMenu().release();
        menu->setAttribute(Qt::WA_DeleteOnClose);
        menu->popup(position);
    });
}

void PluginListViewController::selectPlugin(const QString& id)
{
    m_searchField->clear();
    // The field itself waits for a pause in typing.
    m_viewModel.searchKeywordInput.send({});
    m_viewModel.selectPlugin(id);
}

void PluginListViewController::takeFocus()
{
    if (m_stack->currentWidget() == m_table)
        m_table->setFocus();
    else // Where the next Return presses nothing.
        m_searchField->setFocus();
}

std::unique_ptr<QMenu> PluginListViewController::makeContextMenu()
{
    auto menu = std::make_unique<QMenu>(m_table);
    const auto item = m_viewModel.selectedItem.value();
    if (!item)
        return menu;
    if (!item->isInstalled()) {
        auto* install
            = menu->addAction(item->isCompatible() ? localized("安装") : localized("不兼容"), this,
                [this, item] { m_viewModel.installPluginTapped.send(item); });
        install->setEnabled(item->isCompatible());
        return menu;
    }
    menu->addAction(item->isEnabled() ? localized("禁用") : localized("启用"), this,
        [this, item] { m_viewModel.toggleEnabledTapped.send(item->id); });
    if (item->hasUpdate())
        menu->addAction(localized("更新"), this,
            [this, item] { m_viewModel.updatePluginTapped.send(*item->updateInfo); });
    menu->addSeparator();
    menu->addAction(
        localized("卸载"), this, [this, item] { m_viewModel.uninstallTapped.send(item); });
    menu->addAction(localized("导出..."), this,
        [this, item] { m_viewModel.exportTapped.send(*item->installedPlugin); });
    return menu;
}

void PluginListViewController::askToReload()
{
    auto& host = LuaPluginManager::shared();
    constexpr auto successor = LuaPluginManager::Successor::NewVersion;
    const auto enabled = Outcome<QList<Plugin>>::of(
        [] { return PluginManager::shared().getInstalledPlugins(true); });
    auto atWork = enabled ? enabled.value() : QList<Plugin>();
    atWork.removeIf(
        [&](const Plugin& plugin) { return host.lossAtEnd(plugin.id, successor).isEmpty(); });
    if (atWork.isEmpty())
        return reload();
    const auto findOutdated = [&host, atWork] {
        const auto plugin = std::ranges::find_if(
            atWork, [&](const Plugin& plugin) { return host.isOutdated(plugin.id); });
        return plugin == atWork.end() ? std::nullopt : std::optional(*plugin);
    };
    inBackground(this, findOutdated, [&host, this](const Outcome<std::optional<Plugin>>& found) {
        const auto plugin = found ? found.value() : std::nullopt;
        const auto loss = plugin ? host.lossAtEnd(plugin->id, successor) : QString();
        if (loss.isEmpty())
            return reload();
        const Alert question {
            .message = localized("「%@」正在工作，要重新加载吗？", plugin->localizedName()),
            .detail = loss,
            .style = Alert::Style::Warning,
            .buttons = { localized("重新加载"), localized("取消") },
            .warnsOfLoss = true,
        };
        question.ask(view(), [this](int button) {
            if (button == 0)
                reload();
        });
    });
}

void PluginListViewController::reload()
{
    m_isReloadAwaited = m_viewModel.currentCategory() != PluginDisplayCategory::Installed;
    m_viewModel.refreshTapped.send({});
}

void PluginListViewController::reloadTable()
{
    const auto selected = m_viewModel.selectedItem.value();
    const auto position = m_table->verticalScrollBar()->value();
    m_model->setItems(m_viewModel.filteredItems.value());
    showIcons();
    // Resetting the rows has emptied the selection without a word.
    if (selected && !select(selected))
        m_viewModel.itemSelected.send(-1);
    m_table->verticalScrollBar()->setValue(position);
    updateStateView();
}

void PluginListViewController::showOtherRows()
{
    m_table->scrollToTop();
    if (m_table->selectionModel()->hasSelection())
        m_table->scrollTo(m_table->currentIndex());
}

void PluginListViewController::showIcons()
{
    const auto& items = m_model->items();
    for (int row = 0; row < items.size(); ++row) {
        auto* icon = new PluginIconView(rowIconSize);
        icon->setAttribute(Qt::WA_TransparentForMouseEvents);
        icon->setIcon(items[row]->iconPath, items[row]->storeIconURL());
        m_table->setIndexWidget(m_model->index(row, PluginTableModel::Icon), icon);
    }
}

bool PluginListViewController::select(const PluginListViewModel::Item& item)
{
    const auto row = item ? m_model->rowOf(item) : -1;
    if (row < 0)
        m_table->clearSelection();
    else if (!m_table->selectionModel()->isRowSelected(row))
        m_table->setCurrentIndex(m_model->index(row, PluginTableModel::Name));
    return row >= 0;
}

void PluginListViewController::storeStateDidChange(const StoreLoadingState& state)
{
    const bool isLoading = state.kind == StoreLoadingState::Loading;
    setEnabledKeepingKeys(*m_refreshButton, !isLoading);
    m_refreshButton->setText(isLoading ? localized("加载中...") : localized("重新加载"));
    m_isStoreSlow = false;
    updateStateView();
    const int change = ++m_storeStateChanges;
    if (!isLoading) {
        const bool isAwaited = std::exchange(m_isReloadAwaited, false);
        // An old list stays, and would look like a new one. Without a store it is new.
        if (isAwaited && state.kind == StoreLoadingState::Error && state.canRetry
            && m_model->rowCount() > 0)
            Alert::tell(
                view(), localized("无法加载插件商店"), state.message, Alert::Style::Critical);
        return;
    }
    MainQueue::postAfter(this, storePatience, [this, change] {
        m_isStoreSlow = change == m_storeStateChanges;
        updateStateView();
    });
}

void PluginListViewController::updateStateView()
{
    const auto state = m_viewModel.storeLoadingState.value();
    const bool isEmpty = m_model->rowCount() == 0;
    const bool isSearching = !m_searchField->text().trimmed().isEmpty();
    const bool isInstalled = m_viewModel.currentCategory() == PluginDisplayCategory::Installed;
    const bool isUpdatable = m_viewModel.currentCategory() == PluginDisplayCategory::Updatable;
    const bool isLoading = !isInstalled && !isUpdatable && state.kind == StoreLoadingState::Loading;
    // Without a store, what is sought can only be among the installed ones.
    const bool hasFailed = isEmpty && !isInstalled && state.kind == StoreLoadingState::Error
        && (state.canRetry || !isSearching);
    if (hasFailed)
        showState("exclamationmark.triangle", localized("无法加载插件商店"),
            PlainText::shortened(state.message, 300), state.canRetry);
    else if (isEmpty && isSearching && !isLoading)
        showState("magnifyingglass", localized("没有匹配的插件"), localized("试试其它关键词"));
    else if (isEmpty && isInstalled && !isSearching && m_viewModel.hasLoaded())
        showState("puzzlepiece.extension", localized("没有安装插件"), {});
    else if (isEmpty && isUpdatable && !isSearching && m_viewModel.hasLoaded())
        showState("puzzlepiece.extension", localized("没有可更新的插件"), {});
    else if (isEmpty && !isSearching && !isInstalled && state.kind == StoreLoadingState::Loaded)
        showState("puzzlepiece.extension", localized("这个分类里没有插件"), {});
    else if (isEmpty && m_isStoreSlow && !isInstalled && !isUpdatable)
        showState("arrow.down.circle", localized("正在加载插件商店..."), {});
    else
        m_stack->setCurrentIndex(0);
}

void PluginListViewController::showState(
    const QString& symbol, const QString& title, const QString& detail, bool canRetry)
{
    m_state->setMessage(symbol, title, detail);
    m_retryButton->setVisible(canRetry);
    m_stack->setCurrentIndex(1);
}
