#include "Core/PluginHost/PluginListViewModel.h"

#include "Core/Data/VersionComparator.h"
#include "Core/PluginHost/PluginManager.h"
#include "Core/PluginHost/PluginStoreService.h"
#include "Core/Plugins/PluginConfigCache.h"
#include "Core/Plugins/PluginSignatureVerifier.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/Background.h"
#include "Platform/Base/Values/SearchedText.h"

#include <algorithm>
#include <QSet>

namespace {

/// A store that goes on and on gets no further.
constexpr qsizetype mostListings = 5000;
constexpr qint64 mostListingBytes = 10'000'000;

auto hasId(const QString& id)
{
    return [id](const auto& plugin) { return plugin.id == id; };
}

}

PluginListViewModel::PluginListViewModel()
    : PluginListViewModel(PluginManager::shared(), PluginStoreService::shared())
{
}

PluginListViewModel::PluginListViewModel(PluginManager& plugins, PluginStoreService& store)
    : checkUpdatesState({ .title = localized("检查更新") })
    , m_plugins(plugins)
    , m_store(store)
{
    searchKeywordInput
        .subscribe([this](const QString& keyword) {
            Log::debug("[PluginListViewModel] Search keyword: '", keyword, "'");
            if (std::exchange(m_currentKeyword, keyword) != keyword)
                applyFilterAndNotify();
        })
        .disposedBy(m_disposeBag);
    categorySelected
        .subscribe([this](PluginDisplayCategory category) {
            if (category == m_currentCategory)
                return;
            m_currentCategory = category;
            selectedItem.setValue(nullptr);
            applyFilterAndNotify();
        })
        .disposedBy(m_disposeBag);
    itemSelected
        .subscribe([this](int row) { selectedItem.setValue(filteredItems.value().value(row)); })
        .disposedBy(m_disposeBag);
    refreshTapped.subscribe([this](auto) { synchronise(); }).disposedBy(m_disposeBag);
    Disposable([this] { m_storeAnswer.dispose(); }).disposedBy(m_disposeBag);
}

Observable<bool> PluginListViewModel::selectedItemIsInstalled() const
{
    return selectedItem.projection().asObservable().map(
        [](const Item& item) { return item && item->isInstalled(); });
}

void PluginListViewModel::synchronise()
{
    Log::info("[PluginListViewModel] Refresh tapped");
    applyFilterAndNotify();
    const auto work = [&plugins = m_plugins] {
        // Whoever edits the files of a plugin looks here for its new name.
        PluginConfigCache::shared().invalidateAll();
        plugins.syncWithFilesystem();
        plugins.reloadAllPluginTemplates();
    };
    inBackground(this, work, [this](const Outcome<void>& outcome) {
        if (!outcome)
            Log::error("[PluginListViewModel] Reload failed: ", outcome.error());
        loadInstalledPlugins();
    });
}

void PluginListViewModel::loadAllPlugins()
{
    loadInstalledPlugins();
    loadStorePlugins();
}

void PluginListViewModel::loadInstalledPlugins()
{
    const int load = ++m_lastLoad;
    const int changes = m_changes;
    inBackground(
        this, [&plugins = m_plugins] { return readInstalledPlugins(plugins); },
        [=, this](const Outcome<InstalledPlugins>& installed) {
            if (load != m_lastLoad)
                return;
            if (changes != m_changes)
                loadInstalledPlugins();
            else if (installed)
                setInstalledPlugins(installed.value());
            else
                Log::error("[PluginListViewModel] Failed to load installed plugins: ",
                    installed.errorText());
        });
}

PluginListViewModel::InstalledPlugins PluginListViewModel::readInstalledPlugins(
    const PluginManager& plugins)
{
    InstalledPlugins installed { .plugins = plugins.getInstalledPlugins() };
    for (const auto& plugin : installed.plugins) {
        installed.menus.insert(plugin.id, MenuTemplateManager::shared().fetchPlugin(plugin.id));
        if (plugin.enabled)
            installed.signatures.insert(
                plugin.id, PluginSignatureVerifier::shared().verifyForLoading(plugin.installPath));
    }
    return installed;
}

void PluginListViewModel::setInstalledPlugins(const InstalledPlugins& installed)
{
    m_installed = installed;
    m_hasLoaded = true;
    refreshDisplayItems();
    if (const auto wanted = std::exchange(m_wantedPlugin, {}); !wanted.isEmpty())
        selectPlugin(wanted);
    Log::info("[PluginListViewModel] Loaded ", installed.plugins.size(), " installed plugins");
}

void PluginListViewModel::loadStorePlugins()
{
    if (storeLoadingState.value().kind == StoreLoadingState::Loading)
        return;
    storeLoadingState.setValue({ StoreLoadingState::Loading });
    m_arrivedListings.clear();
    m_arrivedBytes = 0;
    loadStorePage(1);
}

void PluginListViewModel::loadStorePage(int page)
{
    m_storeAnswer = m_store.fetchPluginsStream({}, page).subscribe(
        [=, this](const auto& answer) { takeStorePage(page, answer); });
}

void PluginListViewModel::retryStoreLoad()
{
    m_storeAnswer.dispose();
    storeLoadingState.setValue({ StoreLoadingState::Idle });
    loadStorePlugins();
}

void PluginListViewModel::takeStorePage(int page, const Outcome<PluginStoreListResponse>& answer)
{
    if (!answer) {
        Log::error("[PluginListViewModel] Failed to load store plugins: ", answer.errorText());
        storeLoadingState.setValue(
            { StoreLoadingState::Error, answer.errorText(), m_store.isConfigured() });
        if (m_arrivedListings.size() > m_storeItems.size())
            showArrivedListings();
        return;
    }
    const auto total = answer.value().total;
    const bool bringsNew = addListings(answer.value().plugins);
    m_arrivedBytes += answer.value().bytes;
    const auto count = m_arrivedListings.size();
    if (bringsNew && count < std::min<qint64>(total, mostListings)
        && m_arrivedBytes < mostListingBytes) {
        // An old list is better than the beginning of a new one, and making rows takes a while.
        if (count >= 2 * m_storeItems.size())
            showArrivedListings();
        return loadStorePage(page + 1);
    }
    storeLoadingState.setValue({ StoreLoadingState::Loaded });
    showArrivedListings();
    Log::info(
        "[PluginListViewModel] Loaded ", count, " store plugins from server (total: ", total, ")");
}

bool PluginListViewModel::addListings(const QList<PluginStoreItem>& plugins)
{
    QSet<QString> known;
    for (const auto& listing : m_arrivedListings)
        known.insert(listing.id);
    const auto before = m_arrivedListings.size();
    for (const auto& listing : plugins) {
        if (!known.contains(listing.id) && m_arrivedListings.size() < mostListings)
            m_arrivedListings.append(listing);
    }
    return m_arrivedListings.size() > before;
}

void PluginListViewModel::showArrivedListings()
{
    m_storeItems = m_arrivedListings;
    refreshDisplayItems();
}

std::optional<PluginUpdateInfo> PluginListViewModel::updateFor(const Plugin& plugin) const
{
    const auto update = m_availableUpdates.constFind(plugin.id);
    // Another program may have updated the plugin since the last check.
    return update != m_availableUpdates.cend()
            && VersionComparator::isLess(plugin.version, update->latestVersion)
        ? std::optional(*update)
        : std::nullopt;
}

PluginListViewModel::Items PluginListViewModel::buildDisplayItems() const
{
    Items items;
    QSet<QString> installedIds;
    for (const auto& plugin : m_installed.plugins) {
        const auto listing = std::ranges::find_if(m_storeItems, hasId(plugin.id));
        items.append(std::make_shared<PluginDisplayItem>(plugin, m_installed.menus.value(plugin.id),
            updateFor(plugin),
            listing == m_storeItems.end() ? std::nullopt : std::optional(*listing)));
        items.last()->signatureResult = m_installed.signatures.value(plugin.id);
        installedIds.insert(plugin.id);
    }
    for (const auto& listing : m_storeItems) {
        if (!installedIds.contains(listing.id))
            items.append(std::make_shared<PluginDisplayItem>(listing));
    }
    Log::info("[PluginListViewModel] Built display items: ", items.size(), " total");
    return items;
}

void PluginListViewModel::refreshDisplayItems()
{
    m_allItems = buildDisplayItems();
    applyFilterAndNotify();
    reloadCategories.send({});
    if (const auto selected = selectedItem.value())
        reselect(selected->id);
}

void PluginListViewModel::reselect(const QString& pluginId)
{
    const auto selected = selectedItem.value();
    if (!selected || selected->id != pluginId)
        return;
    if (const auto item = displayItem(pluginId))
        selectedItem.setValue(item);
}

PluginListViewModel::Items PluginListViewModel::filtered() const
{
    const auto keyword = searched(m_currentKeyword.trimmed());
    Items items;
    std::ranges::copy_if(m_allItems, std::back_inserter(items), [&](const Item& item) {
        return belongsTo(m_currentCategory, *item) && isFound(*item, keyword);
    });
    return items;
}

bool PluginListViewModel::belongsTo(
    PluginDisplayCategory category, const PluginDisplayItem& item) const
{
    switch (category) {
    case PluginDisplayCategory::Installed: return item.isInstalled();
    case PluginDisplayCategory::Updatable: return item.hasUpdate();
    case PluginDisplayCategory::Separator: return false;
    // Without a store there are no others than the installed ones.
    case PluginDisplayCategory::All: return item.storeItem || !m_store.isConfigured();
    default: return item.category == category.rawValue();
    }
}

bool PluginListViewModel::isFound(const PluginDisplayItem& item, const QString& keyword) const
{
    const QStringList texts { item.localizedName(), item.localizedDescription().value_or(QString()),
        item.author.value_or(QString()), item.id };
    return std::ranges::any_of(
        texts, [&](const QString& text) { return searched(text).contains(keyword); });
}

void PluginListViewModel::applyFilterAndNotify()
{
    const auto items = filtered();
    Log::debug("[PluginListViewModel] Filter result: ", items.size(), "/", m_allItems.size(),
        " items, category=", m_currentCategory.rawValue(), ", keyword='", m_currentKeyword, "'");
    filteredItems.setValue(items);
    reloadTable.send({});
}

int PluginListViewModel::itemCount(PluginDisplayCategory category) const
{
    return int(std::ranges::count_if(
        m_allItems, [&](const Item& item) { return belongsTo(category, *item); }));
}

PluginListViewModel::Item PluginListViewModel::displayItem(const QString& pluginId) const
{
    const auto item = std::ranges::find(m_allItems, pluginId, &PluginDisplayItem::id);
    return item == m_allItems.end() ? nullptr : *item;
}

void PluginListViewModel::selectPlugin(const QString& pluginId)
{
    if (!m_hasLoaded)
        m_wantedPlugin = pluginId;
    if (m_currentCategory != PluginDisplayCategory::Installed) {
        m_currentCategory = PluginDisplayCategory::Installed;
        applyFilterAndNotify();
    }
    const auto items = filteredItems.value();
    const auto item = std::ranges::find(items, pluginId, &PluginDisplayItem::id);
    if (item != items.end())
        selectedItem.setValue(*item);
}

void PluginListViewModel::setAvailableUpdates(const QList<PluginUpdateInfo>& updates)
{
    m_availableUpdates.clear();
    for (const auto& update : updates)
        m_availableUpdates.insert(update.pluginId, update);
    refreshDisplayItems();
}

void PluginListViewModel::setCheckUpdatesState(bool isEnabled, const QString& title)
{
    checkUpdatesState.setValue({ isEnabled, title });
}

void PluginListViewModel::updatePluginEnabledState(const QString& pluginId, bool isEnabled)
{
    ++m_changes;
    const auto plugin = std::ranges::find_if(m_installed.plugins, hasId(pluginId));
    if (plugin != m_installed.plugins.end())
        plugin->enabled = isEnabled;
    if (const auto item = displayItem(pluginId))
        item->setEnabled(isEnabled);
    applyFilterAndNotify();
    reselect(pluginId);
    Log::info(
        "[PluginListViewModel] Updated plugin enabled state: ", pluginId, " -> ", int(isEnabled));
}

void PluginListViewModel::updatePluginInstallationState(
    const QString& pluginId, const std::optional<Plugin>& plugin)
{
    ++m_changes;
    m_installed.signatures.remove(pluginId);
    auto& plugins = m_installed.plugins;
    const auto known = std::ranges::find_if(plugins, hasId(pluginId));
    if (plugin) {
        if (known != plugins.end())
            *known = *plugin;
        else
            plugins.append(*plugin);
        m_installed.menus.insert(pluginId, MenuTemplateManager::shared().fetchPlugin(pluginId));
        m_availableUpdates.remove(pluginId);
    } else {
        plugins.removeIf(hasId(pluginId));
        m_installed.menus.remove(pluginId);
    }
    refreshDisplayItems();
    Log::info("[PluginListViewModel] Updated plugin installation state: ", pluginId,
        " -> installed=", int(plugin.has_value()));
}

void PluginListViewModel::refreshPluginState(const QString& pluginId)
{
    const auto plugin
        = Outcome<std::optional<Plugin>>::of([&] { return m_plugins.getPlugin(pluginId); });
    if (plugin && plugin.value())
        updatePluginEnabledState(pluginId, plugin.value()->enabled);
}
