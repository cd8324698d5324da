#pragma once

#include "Core/Data/MenuTemplateManager.h"
#include "Core/PluginHost/PluginStoreModels.h"
#include "Core/Plugins/Plugin.h"
#include "Core/Plugins/PluginPermissionRegistry.h"
#include "Core/Plugins/PluginSignatureResult.h"
#include "Platform/Desktop/Look/SystemColor.h"

enum class PluginInstallationStatus {
    NotInstalled,
    Installed,
    InstalledAndDisabled,
    UpdateAvailable
};

QString displayText(PluginInstallationStatus status);
QString symbol(PluginInstallationStatus status);
SystemColor color(PluginInstallationStatus status);

SystemColor color(PluginPermissionLevel level);

/// One row of the plugin manager: a plugin that is installed, that the store offers, or both. Those
/// who hold the row see its changes. It reads the manifest once, when it is made.
class PluginDisplayItem {
public:
    using Templates = MenuTemplateManager::Templates;

    PluginDisplayItem(const Plugin& plugin, const Templates& menus,
        const std::optional<PluginUpdateInfo>& updateInfo = {},
        const std::optional<PluginStoreItem>& storeItem = {});
    /// Not installed.
    explicit PluginDisplayItem(const PluginStoreItem& storeItem);

    QString id;
    QString version;
    std::optional<QString> author;
    /// The plugin's own picture, whether or not the file is there.
    std::optional<QString> iconPath;
    /// The raw value of a PluginDisplayCategory, or any other word.
    QString category;
    std::optional<Plugin> installedPlugin;
    Templates contributedMenus;
    int usedMenuCount = 0;
    std::optional<PluginStoreItem> storeItem;
    std::optional<PluginUpdateInfo> updateInfo;
    /// Pending until somebody has checked the plugin's folder.
    PluginSignatureResult signatureResult;

    const QString& localizedName() const { return m_name; }
    const std::optional<QString>& localizedDescription() const { return m_description; }

    PluginInstallationStatus installationStatus() const;
    bool isInstalled() const { return installedPlugin.has_value(); }
    /// Installed, but its folder has gone, as when it lies on a disk that isn't connected.
    bool isMissing() const { return signatureResult.kind == PluginSignatureResult::MissingFolder; }
    /// False for one that may not run, too, although it is switched on.
    bool isEnabled() const;
    /// Of this row only; stores nothing.
    void setEnabled(bool isEnabled);
    bool hasUpdate() const;
    bool isResident() const { return m_isResident; }
    /// Does it run in this version of the application?
    bool isCompatible() const;
    bool hasSettings() const;
    std::optional<QString> storeIconURL() const;

    const std::optional<QStringList>& declaredPermissions() const { return m_permissions; }
    PluginPermissionLevel permissionLevel() const;
    QString permissionLevelText() const;
    SystemColor permissionLevelColor() const { return color(permissionLevel()); }
    QString permissionLevelIcon() const;
    /// Will the user be asked when the plugin uses it?
    bool requiresConsent() const;
    /// What it asks for beyond the harmless.
    QList<PluginPermissionDef> permissionDetails() const;

    QString signatureStatusText() const;
    QString signatureStatusSymbol() const;
    SystemColor signatureStatusColor() const;
    bool canLoad() const;
    bool hasSignatureIssue() const;

private:
    void readManifest();

    QString m_name;
    std::optional<QString> m_description;
    std::optional<QStringList> m_permissions;
    std::optional<QString> m_minEngineVersion;
    bool m_isResident = false;
};
