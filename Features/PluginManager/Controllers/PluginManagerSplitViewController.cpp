#include "Features/PluginManager/Controllers/PluginManagerSplitViewController.h"

#include "Common/Views/PaneSplitter.h"
#include "Common/Views/ProgressHUD.h"
#include "Core/Data/Notifications.h"
#include "Core/PluginHost/PluginManager.h"
#include "Core/Plugins/PluginConsentQuestion.h"
#include "Features/PluginManager/Controllers/PluginTableView.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/Clock.h"

#include <QShortcut>
#include <QVBoxLayout>

using namespace std::chrono_literals;

namespace {

constexpr PaneWidths minimumWidths { 180, 470, 280 };

}

PluginManagerSplitViewController::PluginManagerSplitViewController(Clock& clock)
    : m_clock(clock)
    , m_list(clock)
    , m_sidebar(m_list.viewModel())
{
}

QWidget* PluginManagerSplitViewController::makeView()
{
    m_splitter = new PaneSplitter("PluginManagerSplitView", minimumWidths);
    // A splitter would take an overlay for one more pane.
    auto* view = new QWidget;
    auto* layout = new QVBoxLayout(view);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->addWidget(m_splitter);
    return view;
}

void PluginManagerSplitViewController::viewDidLoad()
{
    setupPanes();
    setupBindings();
    m_sidebar.selectCategory(m_list.viewModel().currentCategory());
    m_list.viewModel().loadInstalledPlugins();
}

void PluginManagerSplitViewController::viewWillAppear()
{
    if (!std::exchange(m_hasWidths, true))
        m_splitter->restoreWidths();
    lookAtStore();
}

void PluginManagerSplitViewController::setupPanes()
{
    m_splitter->addPanes({ m_sidebar.view(), m_list.view(), m_detail.view() });
}

void PluginManagerSplitViewController::setupBindings()
{
    followList();
    followDetail();
    notificationStream(Notifications::pluginDidChanged)
        .bind([this](const Notification& news) { pluginDidChange(PluginChange::in(news)); })
        .disposedBy(m_disposeBag);
}

void PluginManagerSplitViewController::followList()
{
    auto& list = m_list.viewModel();
    list.selectedItem
        .bind([this](const Item& item) {
            m_detail.viewModel().displayItem.setValue(item);
            // Another page of the pane comes to the front.
            m_downloads.showFor(item ? item->id : QString());
        })
        .disposedBy(m_disposeBag);
    list.installFromFileTapped
        .subscribe([this](const QString& package) { showInstallPanel(package); })
        .disposedBy(m_disposeBag);
    list.installPluginTapped.subscribe([this](const Item& item) { installFromStore(item); })
        .disposedBy(m_disposeBag);
    list.uninstallTapped.subscribe([this](const Item& item) { confirmUninstall(item); })
        .disposedBy(m_disposeBag);
    list.updatePluginTapped
        .subscribe([this](const PluginUpdateInfo& update) { updatePluginFromStore(update); })
        .disposedBy(m_disposeBag);
    list.exportTapped.subscribe([this](const Plugin& plugin) { showExportPanel(plugin); })
        .disposedBy(m_disposeBag);
    list.checkUpdatesTapped.subscribe([this](auto) { checkUpdates(); }).disposedBy(m_disposeBag);
    list.toggleEnabledTapped.subscribe([this](const QString& id) { togglePlugin(id); })
        .disposedBy(m_disposeBag);
    list.refreshTapped.subscribe([this](auto) { m_list.viewModel().loadStorePlugins(); })
        .disposedBy(m_disposeBag);
}

void PluginManagerSplitViewController::followDetail()
{
    auto& detail = m_detail.viewModel();
    detail.toggleEnabledRequested.subscribe([this](const QString& id) { togglePlugin(id); })
        .disposedBy(m_disposeBag);
    detail.installRequested.subscribe([this](const Item& item) { installFromStore(item); })
        .disposedBy(m_disposeBag);
    detail.updateRequested
        .subscribe([this](const PluginUpdateInfo& update) { updatePluginFromStore(update); })
        .disposedBy(m_disposeBag);
    detail.uninstallRequested.subscribe([this](const Item& item) { confirmUninstall(item); })
        .disposedBy(m_disposeBag);
    // Whoever wonders why a plugin does nothing may have lost its question behind this window.
    connect(&m_list.table(), &QAbstractItemView::clicked, this, [this] {
        if (const auto item = m_list.viewModel().selectedItem.value())
            bringPluginConsentToFront(item->id);
    });
    auto* confirm = new QShortcut(&m_list.table());
    confirm->setKeys({ Qt::Key_Return, Qt::Key_Enter });
    confirm->setContext(Qt::WidgetShortcut);
    connect(confirm, &QShortcut::activated, this,
        [this] { m_detail.viewModel().installTapped.send({}); });
}

void PluginManagerSplitViewController::selectPlugin(const QString& id)
{
    // Before that, nobody has loaded the list.
    view();
    m_sidebar.selectCategory(PluginDisplayCategory::Installed);
    m_list.selectPlugin(id);
    // The keys may still be with a button for the plugin that was shown before.
    m_list.takeFocus();
}

void PluginManagerSplitViewController::pluginDidChange(const PluginChange& change)
{
    auto& list = m_list.viewModel();
    const auto& [action, id] = change;
    if (action == PluginNotification::enable || action == PluginNotification::disable) {
        if (id)
            list.refreshPluginState(*id);
    } else if (action == PluginNotification::uninstall) {
        if (id)
            list.updatePluginInstallationState(*id, std::nullopt);
    } else if (action == PluginNotification::policyChanged) {
        list.loadInstalledPlugins();
    } else {
        list.loadAllPlugins();
        Log::info("[PluginManagerSplitViewController] Refreshed via trigger");
    }
}

void PluginManagerSplitViewController::lookAtStore()
{
    auto& list = m_list.viewModel();
    const auto state = list.storeLoadingState.value();
    const auto now = m_clock.now();
    const bool isOld = !m_lastListing || now - *m_lastListing >= 1h;
    if (isOld || (state.kind == StoreLoadingState::Error && state.canRetry)) {
        m_lastListing = now;
        list.loadStorePlugins();
    }
    checkForUpdatesInBackground();
}

void PluginManagerSplitViewController::checkForUpdatesInBackground()
{
    PluginManager::shared().checkForUpdates(false, [self = QPointer(this)](const auto& updates) {
        if (!self)
            return;
        if (!updates) {
            Log::warning("[PluginManagerSplitViewController] Background update check failed: ",
                updates.errorText());
            return;
        }
        self->m_list.viewModel().setAvailableUpdates(updates.value());
        if (const auto count = updates.value().size(); count > 0)
            Log::info(
                "[PluginManagerSplitViewController] Background check found ", count, " updates");
    });
}

void PluginManagerSplitViewController::showProgressHUD(const QString& text)
{
    if (!m_activeHUD)
        m_activeHUD = ProgressHUD::showHUD(view(), false);
    m_activeHUD->removeFromSuperViewOnHide = true;
    m_activeHUD->setMode(ProgressHUDMode::Indeterminate);
    m_activeHUD->setLabelText(text);
    m_activeHUD->setDetailsLabelText({});
}

void PluginManagerSplitViewController::hideProgressHUD()
{
    if (m_activeHUD)
        m_activeHUD->hide(false);
    m_activeHUD = nullptr;
}

void PluginManagerSplitViewController::showFailure(const char* logText, const QString& title,
    const std::exception_ptr& error, const QString& plugin)
{
    Log::error("[PluginManagerSplitViewController] ", logText, ": ", errorText(error));
    const auto text = plugin.isEmpty() ? errorText(error) : plugin + "\n\n" + errorText(error);
    Alert::tell(view(), title, text, Alert::Style::Critical);
}
