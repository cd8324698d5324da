#include "Features/PluginManager/Controllers/PluginManagerSplitViewController.h"

#include "Common/Views/ProgressHUD.h"
#include "Core/PluginHost/LuaPluginManager.h"
#include "Core/PluginHost/PluginManager.h"
#include "Core/Plugins/PluginConfigCache.h"
#include "Core/Plugins/PluginKeychain.h"
#include "Core/Plugins/PluginSignatureVerifier.h"
#include "Platform/Base/Files/ZipArchive.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/Background.h"
#include "Platform/Desktop/Devices/SecretStore.h"
#include "Platform/Desktop/Dialogs/FilePanel.h"

using namespace std::chrono_literals;

namespace {

/// Has it lost the entries that it declares? Many plugins declare none.
bool lacksMenus(const Plugin& plugin)
{
    const auto config = PluginConfigCache::shared().config(plugin.id);
    return config && !config->rawMenus.value_or(Value::List()).isEmpty()
        && MenuTemplateManager::shared().fetchPlugin(plugin.id).isEmpty();
}

/// Folders may have been copied in by hand.
void repairPlugins()
{
    auto& plugins = PluginManager::shared();
    try {
        plugins.syncWithFilesystem();
        for (const auto& plugin : plugins.getInstalledPlugins()) {
            if (lacksMenus(plugin))
                plugins.repairPluginMenuTemplates(plugin.id);
        }
    } catch (const std::exception& error) {
        Log::error("[PluginManager] Pre-update sync failed: ", error);
    }
}

bool toggle(const QString& id)
{
    auto& plugins = PluginManager::shared();
    auto& verifier = PluginSignatureVerifier::shared();
    const auto plugin = plugins.getPlugin(id);
    if (plugin && !verifier.canLoadPlugin(plugin->installPath))
        throw PluginManager::makeError(
            verifier.verifyForLoading(plugin->installPath).explanation());
    return plugins.togglePlugin(id);
}

/// False when the user hasn't unlocked the keyring that holds them.
bool removeSecrets(const QString& id)
{
    try {
        SecretStore::shared().removeAll(keychainService(id));
        return true;
    } catch (const SecretStoreError& error) {
        // Without a keyring there are none.
        return error.code() != SecretStoreError::Locked;
    }
}

}

void PluginManagerSplitViewController::updatePluginFromStore(const PluginUpdateInfo& update)
{
    Log::info("[PluginManagerSplitViewController] Updating plugin: ", update.pluginId, " to ",
        update.latestVersion);
    const auto present = Plugin::installed(update.pluginId);
    const PackageManifest offer { .name = present ? present->localizedName() : QString(),
        .id = update.pluginId,
        .version = update.latestVersion };
    download(update.downloadURL, offer, localized("正在下载更新..."),
        [this, id = update.pluginId](const PluginDownloads::Package& package) {
            const auto check
                = [package] { return PluginManager::shared().checkPackage(package.file->path()); };
            const auto replace = [=, this](const auto& manifest) {
                if (!manifest)
                    return showFailure("Update failed", localized("更新失败"), manifest.error(),
                        package.manifest.name);
                const auto installed = Plugin::installed(id);
                if (!installed)
                    return;
                // The file stays until it is installed.
                replacePlugin(*installed, package.file->path(),
                    manifest.value().value_or(package.manifest),
                    [this, package](const Plugin&) { returnFocusToList(); });
            };
            perform<std::optional<PackageManifest>>(localized("正在检查插件..."), check, replace);
        });
}

void PluginManagerSplitViewController::checkUpdates()
{
    m_list.viewModel().setCheckUpdatesState(false, localized("检查中..."));
    inBackground(this, repairPlugins, [this](const Outcome<void>&) {
        m_list.viewModel().loadAllPlugins();
        PluginManager::shared().checkForUpdates(true, [self = QPointer(this)](const auto& updates) {
            if (self)
                self->finishUpdateCheck(updates);
        });
    });
}

void PluginManagerSplitViewController::finishUpdateCheck(
    const Outcome<QList<PluginUpdateInfo>>& updates)
{
    m_list.viewModel().setCheckUpdatesState(true, localized("检查更新"));
    if (!updates)
        return showFailure("Update check failed", localized("检查更新失败"), updates.error());
    m_list.viewModel().setAvailableUpdates(updates.value());
    const auto count = updates.value().size();
    // The store isn't even asked without any.
    const bool hasPlugins = m_list.viewModel().itemCount(PluginDisplayCategory::Installed) > 0;
    auto* message = ProgressHUD::showHUD(view(), true);
    message->setUserInteractionEnabled(false);
    message->removeFromSuperViewOnHide = true;
    message->setMode(ProgressHUDMode::Text);
    message->setLabelText(count > 0 ? localized("有 %d 个插件可以更新", count)
            : hasPlugins            ? localized("所有插件都是最新版本")
                                    : localized("没有安装插件"));
    message->hide(true, 1500ms);
    Log::info("[PluginManagerSplitViewController] Found ", count, " updates");
}

void PluginManagerSplitViewController::togglePlugin(const QString& id)
{
    // The check box has changed with the click.
    const auto resetCheckBox = [this] {
        auto& shown = m_detail.viewModel().displayItem;
        shown.setValue(shown.value());
    };
    const auto finish = [=, this](const Outcome<bool>& isEnabled) {
        if (isEnabled) {
            Log::info("[PluginManagerSplitViewController] Toggled plugin: ", id, " -> ",
                int(isEnabled.value()));
            return;
        }
        resetCheckBox();
        showFailure("Failed to toggle plugin", localized("切换插件失败"), isEnabled.error());
    };
    const auto change = [=, this] {
        inBackground(
            this, [id] { return toggle(id); }, finish);
    };
    const auto plugin = Plugin::installed(id);
    // One that was switched off a moment ago may still be ending.
    if (!plugin || !plugin->enabled)
        return change();
    askToEndWork(LuaPluginManager::shared().lossAtEnd(id),
        localized("「%@」正在工作，要禁用吗？", plugin->localizedName()), localized("禁用"), change,
        resetCheckBox);
}

void PluginManagerSplitViewController::confirmUninstall(const Item& item)
{
    const auto loss = LuaPluginManager::shared().lossAtEnd(item->id);
    const Alert question {
        .message = localized("卸载插件"),
        .detail = localized("确定要卸载「%@」吗？\n\n它的设置和数据也会删除，此操作无法撤销。",
                      item->localizedName())
            + (loss.isEmpty() ? QString() : "\n\n" + loss),
        .style = Alert::Style::Warning,
        .buttons = { localized("卸载"), localized("取消") },
        .warnsOfLoss = true,
    };
    question.ask(view(), [this, item](int button) {
        if (button == 0)
            uninstallPlugin(item);
    });
}

void PluginManagerSplitViewController::uninstallPlugin(const Item& item)
{
    perform<bool>(
        localized("正在卸载「%@」...", item->localizedName()),
        [id = item->id] {
            PluginManager::shared().uninstallPlugin(id);
            Log::info("[PluginManagerSplitViewController] Plugin uninstalled: ", id);
            return removeSecrets(id);
        },
        [this, name = item->localizedName()](const Outcome<bool>& hasNoSecrets) {
            if (!hasNoSecrets)
                return showFailure(
                    "Uninstallation failed", localized("卸载失败"), hasNoSecrets.error());
            if (!hasNoSecrets.value())
                Alert::tell(view(), localized("密码没有删除"),
                    localized("「%@」已卸载，但密钥环仍被锁定，它的密码还在里面。以后安装的插件如果"
                              "标识相同，就能读取它们。",
                        name));
            // The button that was pressed is gone.
            m_list.takeFocus();
        });
}

void PluginManagerSplitViewController::showExportPanel(const Plugin& plugin)
{
    const FilePanel panel {
        .kind = FilePanel::Kind::SaveFile,
        .title = localized("导出插件"),
        .message = localized("选择导出位置"),
        .allowedTypes = { "vkx" },
        .nameFieldValue = plugin.id + ".vkx",
    };
    panel.choose(view(), [this, plugin](const QStringList& paths) {
        if (!paths.isEmpty())
            exportPlugin(plugin, paths.first());
    });
}

void PluginManagerSplitViewController::exportPlugin(const Plugin& plugin, const QString& path)
{
    perform<QString>(
        localized("正在导出「%@」...", plugin.localizedName()),
        [plugin, path] {
            ZipArchive::packContents(path, plugin.installPath);
            Log::info("[PluginManagerSplitViewController] Plugin exported: ", plugin.id);
            return plugin.localizedName();
        },
        [this, path](const Outcome<QString>& name) {
            if (!name)
                return showFailure("Export failed", localized("导出失败"), name.error());
            Alert::tell(view(), localized("导出成功"),
                localized("插件「%@」已导出到：\n%@", name.value(), path));
        });
}
