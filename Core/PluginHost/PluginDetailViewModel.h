#pragma once

#include "Core/PluginHost/PluginDisplayItem.h"
#include "Platform/Base/Queues/Rx.h"

#include <variant>

/// What the detail pane shows of a row, worked out when the row is delivered. Without a row it is
/// the empty state.
struct PluginDetails {
    explicit PluginDetails(const std::shared_ptr<PluginDisplayItem>& item = nullptr);

    bool showEmptyState = true;
    bool showInstalledContent = false;
    bool showNotInstalledContent = false;

    QString pluginName;
    QString pluginVersion;
    QString pluginAuthor;
    QString pluginId;
    QString pluginDescription;
    std::optional<QString> installedAt;
    std::optional<QString> updatedAt;
    std::optional<QString> localIconPath;
    std::optional<QString> remoteIconURL;

    bool isEnabled = false;
    bool canToggleEnabled = false;
    QString enableSwitchTooltip;
    /// Why an installed plugin can't run, and what to do; empty when it can.
    QString obstacle;
    bool settingsButtonEnabled = false;
    bool canUpdate = false;
    bool installButtonEnabled = true;
    QString installButtonTitle;

    PluginDisplayItem::Templates contributedMenus;
    QList<PluginPermissionDef> permissionDetails;
    QString permissionSummary;
    SystemColor permissionLevelColor = SystemColor::Label;
};

/// Shows one row of the plugin manager, and turns clicks into wishes for it. On the main thread.
class PluginDetailViewModel {
public:
    using Item = std::shared_ptr<PluginDisplayItem>;

    PluginDetailViewModel();

    /// The row to show, null without one. Deliver it again after a change inside it.
    RxState<Item> displayItem;
    Observable<PluginDetails> details() const;

    const Subject<std::monostate> toggleEnabledTapped;
    const Subject<std::monostate> installTapped;
    const Subject<std::monostate> updateTapped;
    const Subject<std::monostate> uninstallTapped;
    const Subject<std::monostate> settingsTapped;

    // Sent when the click fits the row.
    const Subject<QString> toggleEnabledRequested;
    const Subject<Item> installRequested;
    const Subject<PluginUpdateInfo> updateRequested;
    const Subject<Item> uninstallRequested;
    const Subject<Plugin> settingsRequested;

private:
    DisposeBag m_disposeBag;
};
