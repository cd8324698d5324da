#pragma once

#include "Core/PluginHost/PluginDisplayCategory.h"
#include "Core/PluginHost/PluginDisplayItem.h"
#include "Platform/Base/Queues/Rx.h"

#include <QMap>
#include <QObject>
#include <variant>

class PluginManager;
class PluginStoreService;

/// How far the list of the store has come.
struct StoreLoadingState {
    enum Kind { Idle, Loading, Loaded, Error };

    Kind kind = Idle;
    /// Of an error.
    QString message = {};
    /// Without a store there is nothing to try again.
    bool canRetry = false;

    bool operator==(const StoreLoadingState&) const = default;
};

/// The installed plugins and those of the store as one list, with its categories, its search and
/// its selected row. Wishes that change a plugin are only passed on: whoever fulfils them tells the
/// outcome. On the main thread.
class PluginListViewModel : public QObject {
public:
    using Item = std::shared_ptr<PluginDisplayItem>;
    using Items = QList<Item>;

    PluginListViewModel();
    PluginListViewModel(PluginManager& plugins, PluginStoreService& store);

    // What the user does:
    const Subject<QString> searchKeywordInput;
    const Subject<PluginDisplayCategory> categorySelected;
    /// The number of a filtered row; any other selects none.
    const Subject<int> itemSelected;
    const Subject<std::monostate> refreshTapped;

    // What the user wants of somebody else:
    /// The package, or an empty text when it is still to be chosen.
    const Subject<QString> installFromFileTapped;
    const Subject<Item> installPluginTapped;
    const Subject<Item> uninstallTapped;
    const Subject<Plugin> exportTapped;
    const Subject<std::monostate> checkUpdatesTapped;
    const Subject<QString> toggleEnabledTapped;
    const Subject<PluginUpdateInfo> updatePluginTapped;

    // What there is to see; written here alone.
    RxState<Items> filteredItems;
    /// Null without one.
    RxState<Item> selectedItem;
    RxState<StoreLoadingState> storeLoadingState;
    struct CheckUpdatesState {
        bool isEnabled = true;
        QString title;
    };
    RxState<CheckUpdatesState> checkUpdatesState;
    Observable<bool> selectedItemIsInstalled() const;
    /// After the filtered rows have changed.
    const Subject<std::monostate> reloadTable;
    /// After the counts may have changed.
    const Subject<std::monostate> reloadCategories;

    void loadAllPlugins();
    void loadInstalledPlugins();
    /// Page after page. Nothing happens while they are being loaded.
    void loadStorePlugins();
    void retryStoreLoad();
    /// Makes all rows anew from what is known.
    void refreshDisplayItems();

    /// Whether the installed plugins are known.
    bool hasLoaded() const { return m_hasLoaded; }
    PluginDisplayCategory currentCategory() const { return m_currentCategory; }
    /// Without regard to the search.
    int itemCount(PluginDisplayCategory category) const;
    Item displayItem(const QString& pluginId) const;
    /// Among the installed ones, unless the search hides it. Waits for the first rows.
    void selectPlugin(const QString& pluginId);

    // What has happened:
    void setAvailableUpdates(const QList<PluginUpdateInfo>& updates);
    void setCheckUpdatesState(bool isEnabled, const QString& title);
    void updatePluginEnabledState(const QString& pluginId, bool isEnabled);
    /// Installed or updated with a plugin, else uninstalled.
    void updatePluginInstallationState(
        const QString& pluginId, const std::optional<Plugin>& plugin);
    /// Looks up whether it is enabled.
    void refreshPluginState(const QString& pluginId);

private:
    using Menus = QMap<QString, PluginDisplayItem::Templates>;
    struct InstalledPlugins {
        QList<Plugin> plugins;
        Menus menus;
        /// Of those that are switched on: only these may be refused.
        QHash<QString, PluginSignatureResult> signatures;
    };
    static InstalledPlugins readInstalledPlugins(const PluginManager& plugins);
    void setInstalledPlugins(const InstalledPlugins& installed);
    void loadStorePage(int page);
    void takeStorePage(int page, const Outcome<PluginStoreListResponse>& answer);
    /// Answers whether there was a plugin that no earlier page has.
    bool addListings(const QList<PluginStoreItem>& plugins);
    void showArrivedListings();
    void synchronise();

    std::optional<PluginUpdateInfo> updateFor(const Plugin& plugin) const;
    Items buildDisplayItems() const;
    Items filtered() const;
    bool belongsTo(PluginDisplayCategory category, const PluginDisplayItem& item) const;
    bool isFound(const PluginDisplayItem& item, const QString& keyword) const;
    void applyFilterAndNotify();
    void reselect(const QString& pluginId);

    PluginManager& m_plugins;
    PluginStoreService& m_store;

    InstalledPlugins m_installed;
    QList<PluginStoreItem> m_storeItems;
    /// Of the load under way.
    QList<PluginStoreItem> m_arrivedListings;
    qint64 m_arrivedBytes = 0;
    QMap<QString, PluginUpdateInfo> m_availableUpdates;
    Items m_allItems;
    PluginDisplayCategory m_currentCategory = PluginDisplayCategory::Installed;
    QString m_currentKeyword;

    /// Only the answer to the last load counts.
    int m_lastLoad = 0;
    /// A load that began before the last of these changes has read what no longer holds.
    int m_changes = 0;
    bool m_hasLoaded = false;
    /// To be selected when there are rows.
    QString m_wantedPlugin;
    Disposable m_storeAnswer;
    DisposeBag m_disposeBag;
};
