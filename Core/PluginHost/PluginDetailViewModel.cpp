/*
 * Turns a row into finished values for the detail pane, and clicks into requests. The constructor
 * of `PluginDetails` copies or computes everything once, so the pane needs no further questions to
 * the row. The view model holds the current row in `displayItem`; `details` maps each delivery to
 * new values, and each click looks at the row as it is at that moment.
 */
#include "Core/PluginHost/PluginDetailViewModel.h"

#include "Core/PluginHost/PluginFailures.h"
#include "Platform/Base/DateText.h"
#include "Platform/Base/Localized.h"

namespace {

QString dateText(double secondsSince1970)
{
    // Multiplied before the conversion, so fractions of a second survive down to milliseconds: 1.5
    // becomes 1500.
    return ::dateText(QDateTime::fromMSecsSinceEpoch(qint64(secondsSince1970 * 1000)));
}

// A "*" among the declared permissions outweighs the count. `permissionDetails` leaves out the
// safe ones, so two safe permissions and a sensitive one count as 1, and safe ones alone give the
// text for basic permissions.
QString permissionSummary(const PluginDisplayItem& item)
{
    const auto declared = item.declaredPermissions().value_or(QStringList());
    if (declared.contains("*"))
        return localized("完整访问");
    const auto count = item.permissionDetails().size();
    return count > 0 ? localized("%d 项权限", count) : localized("仅基础权限");
}

}

PluginDetails::PluginDetails(const std::shared_ptr<PluginDisplayItem>& item)
    : pluginAuthor(localized("未知"))
    , pluginDescription(localized("暂无描述"))
    , installButtonTitle(localized("安装"))
{
    // Without a row the texts from the initializer list and the defaults in the class stay, which
    // make up the empty state.
    if (!item)
        return;
    showEmptyState = false;
    showInstalledContent = item->isInstalled();
    showNotInstalledContent = !item->isInstalled();

    pluginName = item->localizedName();
    pluginVersion = item->version;
    // Falls back on the text that the initializer list put there; the description below does the
    // same.
    pluginAuthor = item->author.value_or(pluginAuthor);
    pluginId = item->id;
    pluginDescription = item->localizedDescription().value_or(pluginDescription);
    if (const auto& plugin = item->installedPlugin) {
        installedAt = dateText(plugin->installedAt);
        // A time of 0 counts as never updated, like an absent one.
        if (plugin->updatedAt.value_or(0) > 0)
            updatedAt = dateText(*plugin->updatedAt);
    }
    localIconPath = item->iconPath;
    remoteIconURL = item->storeIconURL();

    isEnabled = item->isEnabled();
    canToggleEnabled = item->canLoad();
    // Unsigned and missing plugins are no signature issue in the sense of `hasSignatureIssue`.
    // They reach the second branch and get the explanation of the check's result.
    if (!canToggleEnabled && item->hasSignatureIssue())
        enableSwitchTooltip = localized("插件签名验证失败，无法启用");
    else if (!canToggleEnabled && item->isInstalled())
        enableSwitchTooltip = item->signatureResult.explanation();
    // One reason is shown, the most basic first: what keeps it from loading, then the engine
    // version, then the failure noted for its id. A missing plugin has its explanation in the
    // description instead.
    if (item->isInstalled() && !item->isMissing()) {
        if (!canToggleEnabled)
            obstacle = item->signatureResult.explanation();
        else if (!item->isCompatible())
            obstacle = localized("它需要更新版本的 Tevolta Pro。");
        else
            obstacle = PluginFailures::shared().entry(item->id).value_or(QString());
    }
    settingsButtonEnabled = item->hasSettings();
    canUpdate = item->hasUpdate();
    installButtonEnabled = item->isInstalled() || item->isCompatible();
    if (!item->isCompatible())
        installButtonTitle = localized("不兼容");

    contributedMenus = item->contributedMenus;
    permissionDetails = item->permissionDetails();
    // The `::` is needed, because inside the constructor the plain name means the member.
    permissionSummary = ::permissionSummary(*item);
    permissionLevelColor = item->permissionLevelColor();
    // Has to stay at the end, since it replaces the description, summary and colour set above.
    // Otherwise a plugin whose folder is gone could pass for one with basic permissions.
    if (item->isMissing()) {
        pluginDescription = item->signatureResult.explanation();
        permissionSummary = localized("未知");
        permissionLevelColor = SystemColor::SecondaryLabel;
    }
}

// Each click is tested again here, as the row may have changed since the pane was drawn. The
// subscriptions capture `this` and live in `m_disposeBag`, which is declared last and so destroyed
// before the subjects and `displayItem`.
PluginDetailViewModel::PluginDetailViewModel()
{
    toggleEnabledTapped
        .subscribe([this](auto) {
            if (const auto item = displayItem.value(); item && item->canLoad())
                toggleEnabledRequested.send(item->id);
        })
        .disposedBy(m_disposeBag);
    installTapped
        .subscribe([this](auto) {
            const auto item = displayItem.value();
            if (item && !item->isInstalled() && item->isCompatible())
                installRequested.send(item);
        })
        .disposedBy(m_disposeBag);
    updateTapped
        .subscribe([this](auto) {
            // `hasUpdate` is true only if `updateInfo` is set, so it can be dereferenced.
            if (const auto item = displayItem.value(); item && item->hasUpdate())
                updateRequested.send(*item->updateInfo);
        })
        .disposedBy(m_disposeBag);
    uninstallTapped
        .subscribe([this](auto) {
            if (const auto item = displayItem.value(); item && item->isInstalled())
                uninstallRequested.send(item);
        })
        .disposedBy(m_disposeBag);
    settingsTapped
        .subscribe([this](auto) {
            if (const auto item = displayItem.value(); item && item->isInstalled())
                settingsRequested.send(*item->installedPlugin);
        })
        .disposedBy(m_disposeBag);
}

Observable<PluginDetails> PluginDetailViewModel::details() const
{
    return displayItem.projection().asObservable().map(
        [](const Item& item) { return PluginDetails(item); });
}
