#include "Features/PluginManager/Controllers/PluginManagerSplitViewController.h"

#include "Core/Analytics/Analytics.h"
#include "Core/Data/VersionComparator.h"
#include "Core/PluginHost/LuaPluginManager.h"
#include "Core/PluginHost/PluginManager.h"
#include "Core/Plugins/PluginSignatureVerifier.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/Background.h"
#include "Platform/Desktop/Dialogs/FilePanel.h"

namespace {

/// The permissions that the user has to hear of, a line each.
QString permissionLines(const QList<PluginPermissionDef>& permissions, const QString& sign)
{
    QString lines;
    for (const auto& permission : permissions) {
        if (permission.level >= PluginPermissionLevel::Sensitive)
            lines += "  " + sign + ' ' + permission.localizedName() + " — "
                + permission.localizedDescription() + '\n';
    }
    return lines;
}

bool losesSignature(const Plugin& installed, const PackageManifest& manifest)
{
    return manifest.isUnsigned
        && PluginSignatureVerifier::shared().verifyForLoading(installed.installPath).isValid();
}

/// Two authors may have chosen the same id, and anybody can copy the name as well.
bool isSamePlugin(const Plugin& installed, const PackageManifest& manifest)
{
    if (losesSignature(installed, manifest))
        return false;
    // Whoever installs it again because its files are missing has only its name left.
    const PackageManifest stored { .names = { installed.localizedName() } };
    return PackageManifest::read(installed.installPath).value_or(stored).sharesName(manifest);
}

QStringList addedPermissions(const Plugin& installed, const PackageManifest& manifest)
{
    const auto metadata = installed.metadata();
    const auto known = metadata ? metadata->permissions.value_or(QStringList()) : QStringList();
    auto added = manifest.permissions.value_or(QStringList());
    // What another author's plugin with the same id may do, nobody has read yet.
    if (!isSamePlugin(installed, manifest))
        return added;
    added.removeIf(
        [&](const QString& name) { return known.contains("*") || known.contains(name); });
    return added;
}

Alert reviewOf(const PackageManifest& manifest, bool isDangerous)
{
    const auto permissions = PluginPermissionRegistry::declared(manifest.permissions);
    const QStringList buttons { localized("安装"), localized("取消") };
    const bool controlsEverything = std::ranges::any_of(
        permissions, [](const auto& permission) { return permission.name == "applescript"; });
    if (isDangerous)
        return {
            .message = localized("安全警告"),
            .detail = localized("插件「%@」请求了危险权限：\n\n", manifest.name)
                + permissionLines(permissions, QStringLiteral("⚠️")) + '\n'
                + (controlsEverything ? localized(
                       "AppleScript 权限等同于完整系统控制，插件可以操控任何应用程序。\n\n")
                                      : QString())
                + localized("请确保您信任此插件的来源。"),
            .style = Alert::Style::Critical,
            .buttons = buttons,
        };
    return {
        .message = localized("权限确认"),
        .detail = localized("插件「%@」请求了以下敏感权限：\n\n", manifest.name)
            + permissionLines(permissions, QStringLiteral("•")) + '\n'
            + localized("请确保您信任此插件的来源。"),
        .style = Alert::Style::Warning,
        .buttons = buttons,
    };
}

}

void PluginManagerSplitViewController::showInstallPanel(const QString& package)
{
    const FilePanel panel {
        .title = localized("安装插件"),
        .message = localized("选择要安装的插件包（.vkx、.zip 或插件目录）"),
        .selectedPath = package,
        .allowedTypes = { "vkx", "zip" },
        .countsAsFile
        = [](const QString& folder) { return Files::exists(folder + "/plugin.json"); },
    };
    panel.choose(view(), [this](const QStringList& paths) {
        if (!paths.isEmpty())
            installPlugin(paths.first());
    });
}

void PluginManagerSplitViewController::installPlugin(const QString& path)
{
    perform<std::optional<PackageManifest>>(
        localized("正在检查插件..."), [path] { return PluginManager::shared().checkPackage(path); },
        [this, path](const auto& manifest) {
            if (!manifest)
                return showFailure("Installation failed", localized("安装失败"), manifest.error());
            // Without a readable manifest nobody has agreed to anything.
            const auto known = manifest.value().value_or(PackageManifest());
            if (const auto installed = Plugin::installed(known.id))
                return replacePlugin(*installed, path, known, [this](const Plugin& plugin) {
                    selectPlugin(plugin.id);
                    tellOfSuccess(plugin, localized("插件已更新"),
                        localized("「%@」现在是版本 %@。", plugin.localizedName(), plugin.version));
                });
            reviewPermissions(
                "Installation", known, [this, path, known] { doInstallPlugin(path, known); });
        });
}

void PluginManagerSplitViewController::replacePlugin(const Plugin& installed, const QString& path,
    const PackageManifest& manifest, const std::function<void(const Plugin&)>& completion)
{
    const auto update = [=, this] { reviewUpdate(installed, path, manifest, completion); };
    const bool isSame = isSamePlugin(installed, manifest);
    if (isSame && VersionComparator::isLess(installed.version, manifest.version))
        return update();
    auto detail = localized("已安装的版本是 %@，您选择的版本是 %@。插件的设置和菜单会保留。",
        installed.version, manifest.version);
    if (losesSignature(installed, manifest))
        detail.prepend(
            localized("已安装的插件有签名，而这一个没有，它可能来自任何人。它能读取已安装"
                      "插件的设置，包括密码。")
            + "\n\n");
    else if (!isSame)
        detail.prepend(localized("「%@」的标识与它相同，会取代它。", manifest.name) + "\n\n");
    const Alert question {
        .message = localized("替换「%@」？", installed.localizedName()),
        .detail = detail,
        .buttons = { localized("替换"), localized("取消") },
        // The other one may be nowhere else.
        .warnsOfLoss = !isSame,
    };
    question.ask(view(), [update](int button) {
        if (button == 0)
            update();
    });
}

void PluginManagerSplitViewController::reviewUpdate(const Plugin& installed, const QString& path,
    const PackageManifest& manifest, const std::function<void(const Plugin&)>& completion)
{
    const auto update = [=, id = installed.id] {
        return PluginManager::shared().updatePlugin(id, path, manifest);
    };
    const auto finish = [=, this](const Outcome<Plugin>& plugin) {
        if (!plugin)
            return showFailure(
                "Update failed", localized("更新失败"), plugin.error(), manifest.name);
        Log::info("[PluginManagerSplitViewController] Plugin updated: ", plugin.value().id, " to ",
            plugin.value().version);
        m_list.viewModel().updatePluginInstallationState(plugin.value().id, plugin.value());
        completion(plugin.value());
    };
    // Only what it adds is new to the user.
    auto review = manifest;
    review.permissions = addedPermissions(installed, manifest);
    reviewPermissions("Update", review, [=, this] {
        askToEndWork(LuaPluginManager::shared().lossAtEnd(
                         installed.id, LuaPluginManager::Successor::NewVersion),
            localized("「%@」正在工作，要更新吗？", installed.localizedName()), localized("更新"),
            [=, this] { perform<Plugin>(localized("正在安装更新..."), update, finish); });
    });
}

void PluginManagerSplitViewController::askToEndWork(const QString& loss, const QString& question,
    const QString& button, const std::function<void()>& change, const std::function<void()>& cancel)
{
    if (loss.isEmpty())
        return change();
    const Alert alert {
        .message = question,
        .detail = loss,
        .style = Alert::Style::Warning,
        .buttons = { button, localized("取消") },
        .warnsOfLoss = true,
    };
    alert.ask(view(), [change, cancel](int button) {
        if (button == 0)
            change();
        else if (cancel)
            cancel();
    });
}

void PluginManagerSplitViewController::reviewPermissions(
    const char* logText, const PackageManifest& manifest, const std::function<void()>& install)
{
    const auto level = PluginPermissionRegistry::highestLevel(manifest.permissions);
    if (level < PluginPermissionLevel::Sensitive)
        return install();
    reviewOf(manifest, level == PluginPermissionLevel::Dangerous)
        .ask(view(), [logText, install](int button) {
            if (button == 0)
                install();
            else
                Log::info("[PluginManagerSplitViewController] ", logText,
                    " cancelled by user (permissions)");
        });
}

void PluginManagerSplitViewController::doInstallPlugin(
    const QString& path, const PackageManifest& manifest)
{
    perform<Plugin>(
        localized("正在安装插件..."),
        [=] { return PluginManager::shared().installPlugin(path, manifest); },
        [this](const Outcome<Plugin>& plugin) {
            if (!plugin)
                return showFailure("Installation failed", localized("安装失败"), plugin.error());
            Log::info("[PluginManagerSplitViewController] Plugin installed: ", plugin.value().id);
            m_list.viewModel().updatePluginInstallationState(plugin.value().id, plugin.value());
            selectPlugin(plugin.value().id);
            tellOfSuccess(plugin.value(), localized("插件已安装"),
                localized("「%@」已成功安装。", plugin.value().localizedName()));
        });
}

void PluginManagerSplitViewController::tellOfSuccess(
    const Plugin& plugin, const QString& title, const QString& text)
{
    const Alert message { .message = title, .detail = text, .buttons = { localized("确定") } };
    // What the plugin asks when it starts may lie behind the window by now, and so may the news
    // that the update has ended its work.
    message.ask(view(), [id = plugin.id](int) {
        if (!LuaPluginManager::shared().bringQuestionToFront(id))
            Alert::bringOpenToFront();
    });
}

void PluginManagerSplitViewController::installFromStore(const Item& item)
{
    if (!item->storeItem)
        return;
    const auto& listing = *item->storeItem;
    const PackageManifest offer { item->localizedName(), listing.permissions, listing.id,
        listing.version };
    reviewPermissions("Store installation", offer,
        [=, this, address = listing.downloadURL] { doInstallFromStore(offer, address); });
}

void PluginManagerSplitViewController::doInstallFromStore(
    const PackageManifest& offer, const QString& address)
{
    Log::info("[PluginManagerSplitViewController] Starting installation from store: ", offer.id);
    const auto install = [=, this](const PluginDownloads::Package& package) {
        if (offer.permissions)
            return installDownload(package, offer);
        Log::warning(
            "[PluginManagerSplitViewController] The listing names no permissions: ", offer.id);
        reviewPermissions("Store installation", package.manifest,
            [=, this] { installDownload(package, package.manifest); });
    };
    download(address, offer, localized("正在下载「%@」...", offer.name), install);
}

void PluginManagerSplitViewController::installDownload(
    const PluginDownloads::Package& package, const PackageManifest& agreed)
{
    const auto install = [=] {
        const auto plugin = PluginManager::shared().installPlugin(package.file->path(), agreed);
        Analytics::signal(Analytics::Event::pluginInstalled, { { "plugin_id", plugin.id } });
        return plugin;
    };
    const auto finish = [this, name = agreed.name](const Outcome<Plugin>& plugin) {
        if (const auto error = errorAs<PluginPermissionError>(plugin.error())) {
            Log::error("[PluginManagerSplitViewController] Permission escalation detected! "
                       "Escalated: ",
                error->permissions.join(", "));
            Alert::tell(view(), localized("安装已取消"),
                localized("下载的插件声明了比商店描述更多的权限，安装已被取消以保护安全。"),
                Alert::Style::Critical);
        } else if (!plugin) {
            showFailure(
                "Installation from store failed", localized("安装失败"), plugin.error(), name);
        } else {
            Log::info("[PluginManagerSplitViewController] Plugin installed from store: ",
                plugin.value().id);
            m_list.viewModel().updatePluginInstallationState(plugin.value().id, plugin.value());
            returnFocusToList();
        }
    };
    perform<Plugin>(localized("正在安装「%@」...", agreed.name), install, finish);
}

void PluginManagerSplitViewController::download(const QString& address,
    const PackageManifest& offer, const QString& text,
    const std::function<void(const PluginDownloads::Package&)>& completion)
{
    m_downloads.download(address, offer, text, [=, this](const auto& package) {
        if (!package)
            return showFailure(
                "Download failed", localized("下载失败"), package.error(), offer.name);
        Log::debug("[PluginManagerSplitViewController] Download completed: ", offer.id);
        completion(package.value());
    });
}

void PluginManagerSplitViewController::returnFocusToList()
{
    const auto* focus = view()->focusWidget();
    // The button that was pressed is gone, and the next one uninstalls.
    if (!focus || m_detail.view()->isAncestorOf(focus))
        m_list.takeFocus();
}
