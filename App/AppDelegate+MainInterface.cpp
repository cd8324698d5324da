#include "App/AppDelegate.h"

#include "App/FinderExtensionRegistration.h"
#include "App/MainWindowController.h"
#include "App/Menus/GlobalContextMenuService.h"
#include "App/Menus/StatusMenuController.h"
#include "Core/Actions/MenuBuilder.h"
#include "Core/Data/MenuManager.h"
#include "Core/Data/Notifications.h"
#include "Core/Data/Preferences.h"
#include "Core/IPC/HelperVersion.h"
#include "Core/IPC/RestartOffer.h"
#include "Core/PluginHost/LuaPluginManager.h"
#include "Core/PluginHost/PluginManager.h"
#include "Core/Plugins/PluginConfigCache.h"
#include "Core/Plugins/PluginTitleLocalizer.h"
#include "Core/UI/MainAppService.h"
#include "Features/Preferences/CloudStorage.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/GlobalQueue.h"
#include "Platform/Base/Session/LoginItem.h"

using namespace std::chrono_literals;

namespace {

void logHelperVersions()
{
    // The versions are read from two programs.
    if (!(Log::levels() & Log::Info))
        return;
    Log::info("[AppDelegate] Helper: installed=v",
        HelperVersion::installedVersion().value_or("none"), "(build ",
        HelperVersion::installedBuild().value_or("none"), "), bundled=v",
        HelperVersion::bundledVersion().value_or("?"), "(build ",
        HelperVersion::bundledBuild().value_or("?"),
        "), needsUpdate=", HelperVersion::needsUpdate());
}

}

void AppDelegate::enterMainWindowController()
{
    m_hasEnteredMainUI = true;

    // Here on the main thread: no plugin is loaded yet that might need it.
    try {
        PluginManager::shared().syncWithFilesystem();
        PluginManager::shared().disableCrashedPlugin();
    } catch (const std::exception& error) {
        Log::error("[AppDelegate] Plugin sync failed: ", error);
    }
    // After a crash right behind a change the file manager still has the old menu.
    MenuManager::shared().notifyChange();

    const auto hasArgument = m_arguments.contains(QLatin1String(LoginItem::launchArgument));
    const auto hasEvent = isLoginItemLaunch();
    const auto isLoginLaunch = hasArgument || hasEvent;
    Log::info("[AppDelegate] App launched at login: ", isLoginLaunch, " (arg=", hasArgument,
        ", appleEvent=", hasEvent, ")");
    if (LoginItem::isSwitchedOff())
        Preferences::launchAtLogin.setValue(false);
    LoginItem::setEnabled(Preferences::launchAtLogin.value());
    if (auto& menu = GlobalContextMenuService::shared(); menu.hasAccessibilityPermission())
        menu.setup();
    LuaPluginManager::shared().reloadAllPluginsAsync();
    syncFinderSyncExtensionState();
    logHelperVersions();
    MainAppService::shared().requestNotificationPermission();
    if (Preferences::showStatusBarIcon.value())
        setStatusBarIconVisible(true);

    if (m_arguments.contains(RestartOffer::withoutKeysArgument)) {
        openMainWindow([](MainWindowController& controller) {
            controller.window().setAttribute(Qt::WA_ShowWithoutActivating);
            controller.showWindow();
            // Xfce's window manager would put it in front all the same.
            controller.window().lower();
        });
    } else if (!hasEvent && !isBackgroundStart(m_arguments)) {
        Log::info("[AppDelegate] Manual launch detected, showing main window");
        showMainWindow();
    }
    NotificationCenter::shared()
        .observe(
            Notifications::settingDidRestore, [this](const Notification&) { applyPreferences(); })
        .disposedBy(m_disposeBag);
    startAutoBackups();
    Log::info("[AppDelegate] Loaded ", LuaPluginManager::shared().allLoadedPlugins().size(),
        " resident plugin(s)");
}

void AppDelegate::preloadPluginConfigs()
{
    try {
        const auto plugins = PluginManager::shared().getInstalledPlugins();
        PluginConfigCache::shared().preload(plugins);
        Log::info("[AppDelegate] Preloaded plugin configs for ", plugins.size(), " plugins");
    } catch (const std::exception& error) {
        Log::error("[AppDelegate] Failed to preload plugin configs: ", error);
    }
}

void AppDelegate::connectPluginHost()
{
    auto& host = LuaPluginManager::shared();
    PluginTitleLocalizer::shared().setPluginTitles({
        .localizedString = std::bind_front(&LuaPluginManager::localizedString, &host),
        .dynamicTitle = std::bind_front(&LuaPluginManager::getDynamicMenuTitle, &host),
    });
    MenuBuilder::setPluginFilter(std::bind_front(&LuaPluginManager::isPluginActive, &host));
}

void AppDelegate::syncFinderSyncExtensionState()
{
    FinderExtensionRegistration::shared().syncFinderSyncExtensionState();
}

void AppDelegate::setStatusBarIconVisible(bool isVisible)
{
    if (isVisible)
        statusMenuController().showStatusItem();
    else
        statusMenuController().removeStatusItem();
}

GlobalContextMenu& AppDelegate::globalContextMenu() { return GlobalContextMenuService::shared(); }

void AppDelegate::startAutoBackups()
{
    m_autoBackupTimer.callOnTimeout([this] {
        m_autoBackupTimer.start(1h);
        GlobalQueue::post(
            [] { CloudStorage::shared().autoBackupIfNeeded(CloudStorage::AutoBackup::WhenDue); });
    });
    m_autoBackupTimer.start(60s);
}

void AppDelegate::applyPreferences()
{
    Log::setLevels(mask(Preferences::logLevel.value()));
    // What the desktop's own settings have switched off on this computer stays off.
    if (!LoginItem::isSwitchedOff())
        LoginItem::setEnabled(Preferences::launchAtLogin.value());
    setStatusBarIconVisible(Preferences::showStatusBarIcon.value());
    syncFinderSyncExtensionState();
    GlobalContextMenuService::shared().readSettings();
}

StatusMenuController& AppDelegate::statusMenuController()
{
    if (!m_statusMenuController)
        m_statusMenuController = std::make_unique<StatusMenuController>();
    return *m_statusMenuController;
}
