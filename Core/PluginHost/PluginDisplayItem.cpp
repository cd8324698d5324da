/*
 * Makes one row for the list of plugins, from an installed plugin or from a store listing, and
 * derives what is shown of it. An installed plugin starts with its id as name and the listing's
 * category, and `readManifest` then replaces them; a store row takes its texts from the listing.
 * Status, colours and permission levels are worked out at each call, so a new `signatureResult` or
 * `updateInfo` shows without a rebuild. `canLoad` is the base: `isEnabled` includes it, and
 * `installationStatus` builds on that.
 */
#include "Core/PluginHost/PluginDisplayItem.h"

#include "Core/Data/IconLoader.h"
#include "Core/Data/MenuManager.h"
#include "Core/Data/VersionComparator.h"
#include "Core/LuaAPI/LuaAPIRegistry.h"
#include "Core/Plugins/PluginConfigCache.h"
#include "Core/Plugins/PluginSignatureVerifier.h"
#include "Platform/Base/Localized.h"
#include "Platform/Desktop/Look/PlainText.h"

namespace {

// Bounds the author and the description, which come from a manifest or a listing and could have
// any length.
constexpr qsizetype longestText = 10'000;

// An absent text stays absent, so that `PluginDetails` can put its own words in its place.
std::optional<QString> shortened(const std::optional<QString>& text)
{
    return text ? std::optional(PlainText::shortened(*text, longestText)) : std::nullopt;
}

/// Fills the placeholders of a text from the manifest.
std::optional<QString> localizedText(const Plugin& plugin, const std::optional<QString>& text)
{
    // Most of the work is spared for a text without placeholders: neither the cache nor the
    // plugin's folder is asked.
    if (!text || !text->contains("{{"))
        return text;
    const auto config = PluginConfigCache::shared().config(plugin.id);
    // Texts that the cache already has are preferred; otherwise they are read from the install
    // folder.
    return config && config->localization
        ? config->localization->interpolate(*text)
        : PluginLocalization(plugin.installPath).interpolate(*text);
}

}

QString displayText(PluginInstallationStatus status)
{
    switch (status) {
    case PluginInstallationStatus::NotInstalled: return localized("未安装");
    case PluginInstallationStatus::Installed: return localized("已启用");
    case PluginInstallationStatus::InstalledAndDisabled: return localized("已禁用");
    case PluginInstallationStatus::UpdateAvailable:
        // The category for updates has the same word as its title. A key of its own lets the two
        // be translated differently.
        return localized(QStringLiteral("status.可更新"), Fallback { "可更新" });
    }
    // The switch has no default, so the compiler can warn when a new status isn't handled. Getting
    // here is undefined behaviour, so a status must be one of the cases.
    Q_UNREACHABLE();
}

QString symbol(PluginInstallationStatus status)
{
    switch (status) {
    case PluginInstallationStatus::Installed: return QStringLiteral("●");
    case PluginInstallationStatus::UpdateAvailable: return QStringLiteral("↑");
    // Plugins that are disabled and ones that aren't installed share this sign; `color` tells them
    // apart.
    default: return QStringLiteral("○");
    }
}

SystemColor color(PluginInstallationStatus status)
{
    switch (status) {
    case PluginInstallationStatus::NotInstalled: return SystemColor::Label;
    case PluginInstallationStatus::Installed: return SystemColor::Green;
    case PluginInstallationStatus::InstalledAndDisabled: return SystemColor::SecondaryLabel;
    case PluginInstallationStatus::UpdateAvailable: return SystemColor::Orange;
    }
    Q_UNREACHABLE();
}

SystemColor color(PluginPermissionLevel level)
{
    switch (level) {
    case PluginPermissionLevel::Safe: return SystemColor::Green;
    case PluginPermissionLevel::Standard: return SystemColor::Blue;
    case PluginPermissionLevel::Sensitive: return SystemColor::Orange;
    case PluginPermissionLevel::Dangerous: return SystemColor::Red;
    }
    Q_UNREACHABLE();
}

// What the list sets is what remains when the manifest can't be read: the id as name, and the
// category of the listing or "other". The number of used menu items is counted once, here, and
// doesn't follow later changes to the menu.
PluginDisplayItem::PluginDisplayItem(const Plugin& plugin, const Templates& menus,
    const std::optional<PluginUpdateInfo>& updateInfo,
    const std::optional<PluginStoreItem>& storeItem)
    : id(plugin.id)
    , version(plugin.version)
    , category(storeItem ? storeItem->category : "other")
    , installedPlugin(plugin)
    , contributedMenus(menus)
    , usedMenuCount(MenuManager::shared().countPluginMenuItems(plugin.id))
    , storeItem(storeItem)
    , updateInfo(updateInfo)
    , m_name(plugin.id)
{
    // Has to come after the list, as it needs `installedPlugin` and overwrites the name and
    // category.
    readManifest();
}

// `installedPlugin` stays empty, which makes the status `NotInstalled`. The texts are cleaned and
// bounded here because they come straight from the listing.
PluginDisplayItem::PluginDisplayItem(const PluginStoreItem& storeItem)
    : id(storeItem.id)
    , version(storeItem.version)
    , author(shortened(storeItem.author))
    , category(storeItem.category)
    , storeItem(storeItem)
    , m_name(PlainText::name(storeItem.name))
    , m_description(shortened(storeItem.description))
    , m_permissions(storeItem.permissions)
    , m_minEngineVersion(storeItem.minEngineVersion)
{
}

// Needs `installedPlugin` to be set. Without metadata it returns early and leaves the values from
// the constructor.
void PluginDisplayItem::readManifest()
{
    const auto manifest = installedPlugin->metadata();
    if (!manifest)
        return;
    author = shortened(localizedText(*installedPlugin, manifest->author));
    // The manifest's category goes before the listing's, which stays if the manifest names none.
    category = manifest->category.value_or(category);
    // While `iconPath` is empty, `storeIconURL` can still supply the icon of the listing.
    if (manifest->icon)
        iconPath = IconLoader::fileInside(installedPlugin->installPath, *manifest->icon);
    m_name = installedPlugin->localizedName();
    m_description = shortened(localizedText(*installedPlugin, manifest->description));
    m_permissions = manifest->permissions;
    m_minEngineVersion = manifest->minEngineVersion;
    m_isResident = manifest->type == "resident";
}

PluginInstallationStatus PluginDisplayItem::installationStatus() const
{
    if (!installedPlugin)
        return PluginInstallationStatus::NotInstalled;
    // An update outweighs the switch: a disabled plugin with an update is `UpdateAvailable` too,
    // so ask `isEnabled` for whether it is on.
    if (updateInfo && updateInfo->hasUpdate())
        return PluginInstallationStatus::UpdateAvailable;
    return isEnabled() ? PluginInstallationStatus::Installed
                       : PluginInstallationStatus::InstalledAndDisabled;
}

bool PluginDisplayItem::isEnabled() const
{
    // A plugin that is switched on but can't load counts as disabled. Its own flag stays set, so
    // it counts as enabled again once `canLoad` is true.
    return installedPlugin && installedPlugin->enabled && canLoad();
}

void PluginDisplayItem::setEnabled(bool isEnabled)
{
    // Sets the flag and does no loading or saving itself. For a plugin that can't load,
    // `isEnabled` stays false even after `setEnabled(true)`.
    if (installedPlugin)
        installedPlugin->enabled = isEnabled;
}

bool PluginDisplayItem::hasUpdate() const
{
    // Asked by way of the status, so a row that isn't installed has no update even if it has an
    // `updateInfo`.
    return installationStatus() == PluginInstallationStatus::UpdateAvailable;
}

bool PluginDisplayItem::isCompatible() const
{
    // An absent or empty minimum suits any engine. A minimum equal to the engine's version passes
    // too.
    return !m_minEngineVersion || m_minEngineVersion->isEmpty()
        || VersionComparator::isAtLeast(LuaAPIRegistry::engineVersion(), *m_minEngineVersion);
}

bool PluginDisplayItem::hasSettings() const
{
    return isInstalled() && PluginConfigCache::shared().hasSettings(id);
}

std::optional<QString> PluginDisplayItem::storeIconURL() const
{
    // A local icon makes the listing's address needless, and without a listing there is none.
    return iconPath || !storeItem ? std::nullopt : storeItem->iconURL;
}

PluginPermissionLevel PluginDisplayItem::permissionLevel() const
{
    // The highest level decides alone: one dangerous permission among ten safe ones makes the
    // plugin dangerous.
    return PluginPermissionRegistry::highestLevel(m_permissions);
}

QString PluginDisplayItem::permissionLevelText() const
{
    switch (permissionLevel()) {
    case PluginPermissionLevel::Safe: return localized("安全");
    case PluginPermissionLevel::Standard: return localized("标准");
    case PluginPermissionLevel::Sensitive: return localized("敏感");
    case PluginPermissionLevel::Dangerous: return localized("危险");
    }
    Q_UNREACHABLE();
}

QString PluginDisplayItem::permissionLevelIcon() const
{
    switch (permissionLevel()) {
    case PluginPermissionLevel::Safe: return QStringLiteral("🟢");
    case PluginPermissionLevel::Standard: return QStringLiteral("🔵");
    case PluginPermissionLevel::Sensitive: return QStringLiteral("🟠");
    case PluginPermissionLevel::Dangerous: return QStringLiteral("🔴");
    }
    Q_UNREACHABLE();
}

bool PluginDisplayItem::requiresConsent() const
{
    // Compares by the order in which the levels are numbered, so a new level has to be placed at
    // its rank.
    return permissionLevel() >= PluginPermissionLevel::Sensitive;
}

QList<PluginPermissionDef> PluginDisplayItem::permissionDetails() const
{
    auto details = PluginPermissionRegistry::declared(m_permissions);
    // Safe permissions aren't worth a line to the user. `PluginDetails` counts what is left, so
    // the count and the list agree.
    details.removeIf(
        [](const auto& permission) { return permission.level == PluginPermissionLevel::Safe; });
    return details;
}

QString PluginDisplayItem::signatureStatusText() const
{
    // Results that say the check couldn't be completed are told as an error, apart from signatures
    // that failed it. The default takes the remaining kinds, so a kind added later reads as
    // invalid until it gets its own case. The symbol and the colour below group the kinds in the
    // same way and have to be changed along with this.
    switch (signatureResult.kind) {
    case PluginSignatureResult::Pending: return localized("正在验证...");
    case PluginSignatureResult::Valid: return localized("已验证");
    case PluginSignatureResult::Unsigned: return localized("未签名");
    case PluginSignatureResult::MissingFolder:
    case PluginSignatureResult::UnsupportedVersion:
    case PluginSignatureResult::Error: return localized("错误");
    default: return localized("无效");
    }
}

QString PluginDisplayItem::signatureStatusSymbol() const
{
    switch (signatureResult.kind) {
    case PluginSignatureResult::Pending: return QStringLiteral("…");
    case PluginSignatureResult::Valid: return QStringLiteral("✓");
    case PluginSignatureResult::Unsigned: return QStringLiteral("−");
    case PluginSignatureResult::MissingFolder:
    case PluginSignatureResult::UnsupportedVersion:
    case PluginSignatureResult::Error: return QStringLiteral("!");
    default: return QStringLiteral("✗");
    }
}

SystemColor PluginDisplayItem::signatureStatusColor() const
{
    switch (signatureResult.kind) {
    case PluginSignatureResult::Pending: return SystemColor::SecondaryLabel;
    case PluginSignatureResult::Valid: return SystemColor::Green;
    case PluginSignatureResult::Unsigned: return SystemColor::Label;
    case PluginSignatureResult::MissingFolder:
    case PluginSignatureResult::UnsupportedVersion:
    case PluginSignatureResult::Error: return SystemColor::Orange;
    default: return SystemColor::Red;
    }
}

bool PluginDisplayItem::canLoad() const
{
    // A pending check counts as loadable, so an enabled plugin doesn't show as disabled while its
    // signature is still being verified. A missing folder rules loading out whatever else holds.
    return isInstalled() && !isMissing()
        && (signatureResult.kind == PluginSignatureResult::Pending || signatureResult.isValid()
            || PluginSignatureVerifier::shared().allowUnsignedPlugins());
}

bool PluginDisplayItem::hasSignatureIssue() const
{
    // Pending, valid, missing and unsigned are left out, as each has its own wording elsewhere.
    // What remains are signatures that are there but weren't accepted, and checks that ended in an
    // error.
    return signatureResult.kind != PluginSignatureResult::Pending && !signatureResult.isValid()
        && !isMissing() && signatureResult.kind != PluginSignatureResult::Unsigned;
}
